import { oncePer } from '../../../common/once.ts'
import type { Analysis, AnalysisFile } from '../../../common/records/analysis.ts'
import type { FileKind } from '../../../common/records/story.ts'
import { fileKind } from '../files/file-kinds.ts'
import { flowOrder } from '../files/flow-order.ts'
import { generatedFiles } from '../files/generated-files.ts'

/** How files of each kind are walked through. If a change is split, small edits aren't in any of its parts. */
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
  byPath: ReadonlyMap<string, AnalysisFile>
  kinds: ReadonlyMap<string, FileKind>
  /** Paths of the files to walk through, in flow order with tests last. */
  order: readonly string[]
}

/** Leaves out lock files and generated files. Memoized by analysis and worktree. */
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
  const walked = flowOrder(analysis).filter((path) => {
    const file = byPath.get(path)!
    // Deleted build output has lines, too.
    return file.hunks.length > 0 && !file.unread && wayOf(path) !== 'never'
  })
  return { byPath, kinds, order: [...walked.filter((path) => !isLast(path)), ...walked.filter(isLast)] }
}
