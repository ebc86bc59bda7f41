import type { Analysis, AnalysisFile } from '../../../common/records/analysis.ts'
import type { FileKind } from '../../../common/records/story.ts'
import { oncePer } from '../../base/once.ts'
import { fileKind } from '../files/file-kinds.ts'
import { flowOrder } from '../files/flow-order.ts'
import { generatedFiles } from '../files/generated-files.ts'

/** How files of each kind are walked through. Small edits stay out of the parts of a change that is split. */
export const WALKED: Record<FileKind, 'in turn' | 'small edit' | 'last' | 'never'> = {
  code: 'in turn',
  deleted: 'in turn',
  comments: 'small edit',
  imports: 'small edit',
  formatting: 'small edit',
  test: 'last',
  lockfile: 'never',
  generated: 'never',
}

export interface WalkedFiles {
  /** Every changed file. */
  byPath: ReadonlyMap<string, AnalysisFile>
  kinds: ReadonlyMap<string, FileKind>
  /** The files to walk through, as a request runs through them; tests come last. */
  order: readonly string[]
}

/** What a reviewer is led through: neither lockfiles nor generated files. Worked out once for an analysis. */
export function walkedFiles({ worktree, analysis }: { worktree: string; analysis: Analysis }): Promise<WalkedFiles> {
  const known = foundFor(analysis)
  const files = known.get(worktree) ?? find(worktree, analysis)
  known.set(worktree, files)
  return files
}

const foundFor = oncePer((_: Analysis) => new Map<string, Promise<WalkedFiles>>())

async function find(worktree: string, analysis: Analysis): Promise<WalkedFiles> {
  const byPath = new Map(analysis.files.map((file) => [file.path, file]))
  const generated = await generatedFiles(worktree, [...byPath.keys()], analysis)
  const kinds = new Map<string, FileKind>()
  for (const [path, file] of byPath) kinds.set(path, fileKind(file, { generated: generated.has(path) }).kind)
  const wayOf = (path: string) => WALKED[kinds.get(path)!]
  const isLast = (path: string) => wayOf(path) === 'last'
  const walked = flowOrder(analysis).filter((path) => byPath.get(path)!.hunks.length > 0 && wayOf(path) !== 'never')
  return { byPath, kinds, order: [...walked.filter((path) => !isLast(path)), ...walked.filter(isLast)] }
}
