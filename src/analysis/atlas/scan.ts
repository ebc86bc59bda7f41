import { basename, join } from 'node:path'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { SuggestedProfile } from '../../../common/records/profile.ts'
import { writeJson } from '../../base/state/json-file.ts'
import { committedFiles, type FindIn } from '../../git/files/committed-files.ts'
import { readWorking } from '../../git/files/working-files.ts'
import { gitSync } from '../../git/run/run-git.ts'
import { isFromBranch } from '../../git/worktree/own-files.ts'
import { ownFolder } from '../../git/worktree/own-folder.ts'
import { repoRoot } from '../../git/worktree/repo-root.ts'
import { LANGUAGES } from '../../packs/registry.ts'
import { IGNORE } from '../../packs/shared/project.ts'
import { type AnalysisConfig, analyzeConfig, profileSource, type RuleSource } from '../rules/config.ts'
import { RULE_FILES, rulesOf } from '../rules/rule-files.ts'
import { isData } from '../text/source-text.ts'
import { conventionsOf } from './conventions.ts'
import { graphqlOf, languagesOf, stackOf } from './stack.ts'
import { suggestProfile } from './suggest-profile.ts'
import { tablesOf } from './tables.ts'
import { usageOf } from './usage.ts'

export interface ScanOptions {
  /** Ignores the stored atlas. */
  force?: boolean
}

const VERSION = 5
/** In a build, this file name contains a hash of the code, so an atlas from another version isn't reused. */
const READER = basename(import.meta.url)
const MAX_FILES = 60_000
const CODE = /\.(?:tsx?|jsx?|mjs|cjs|py|rb|go|graphql|gql|sql|prisma)$/

/** Returns the atlas of the repository that contains `folder`, at HEAD. It blocks, so call it off the event loop. */
export function scan(folder: string, { force = false }: ScanOptions = {}): Atlas {
  const repo = repoRoot(folder)
  const head = gitSync(repo, ['rev-parse', '--verify', '--quiet', 'HEAD'], { onFailure: 'output' }).trim() || 'none'
  const kept = force ? undefined : keptAtlas(repo)
  if (kept?.head === head && kept.version === VERSION && kept.reader === READER) return kept
  const atlas = readAtlas(repo, head)
  keep(repo, atlas)
  return atlas
}

function readAtlas(repo: string, head: string): Atlas {
  const started = Date.now()
  for (const reader of LANGUAGES) reader.prepare?.(repo)
  const files = committedFiles(repo, head)
  const all = files.paths.filter((path) => !IGNORE.test(path))
  const scanned = all.slice(0, MAX_FILES)
  // Schema dumps are ignored as generated files, but they have the most complete list of tables.
  const dumps = files.paths.filter((path) => path.endsWith('.sql') && /schema/i.test(path) && IGNORE.test(path))
  const find: FindIn = (paths, name, reading) =>
    files.find(paths, name, (text, path) => reading(isData(text) ? '' : text, path))
  const source = ruleSource(scanned, find)
  const config = analyzeConfig(repo, source)
  const { rules } = rulesOf(source.paths, source.read)
  const tables = tablesOf([...scanned, ...dumps], find)
  const usage = usageOf(scanned, tables, config, find)
  const conventions = conventionsOf(repo, head, config.concerns, rules)
  const data = conventions.find(({ id }) => id === 'db')
  const profile = profileSource(repo, source)
  const atlas: Atlas = {
    version: VERSION,
    reader: READER,
    repo: basename(repo),
    head,
    scannedAt: new Date(started).toISOString(),
    ms: 0,
    files: { total: all.length, scanned: scanned.length, code: scanned.filter((path) => CODE.test(path)).length },
    languages: languagesOf(scanned),
    stack: stackOf(all, find),
    tables: tables.sort((a, b) => b.readers.length + b.writers.length - a.readers.length - a.writers.length),
    dataAccess: data ? { established: data.established, variants: data.variants } : null,
    ...usage,
    graphql: graphqlOf(scanned, find),
    conventions,
    rules,
    ruleFiles: [...new Set(rules.map(({ file }) => file))],
    profileSource: profile,
    ...(profile === null && { suggestedProfile: suggestion(repo, head, config) }),
  }
  return { ...atlas, ms: Date.now() - started }
}

/** Returns null on errors, because an atlas is also useful without a suggestion. */
function suggestion(repo: string, head: string, config: AnalysisConfig): SuggestedProfile | null {
  try {
    return suggestProfile(repo, head, config)
  } catch {
    return null
  }
}

/** Reads the committed versions of the rule files. */
function ruleSource(all: readonly string[], find: FindIn): RuleSource {
  const paths = all.filter((path) => RULE_FILES.test(path))
  const texts = find(paths, 'text', (text) => text)
  return { paths, read: (path) => texts[paths.indexOf(path)] ?? '' }
}

const atlasFile = (repo: string): string => join(ownFolder(repo), 'atlas.json')

function keptAtlas(repo: string): Atlas | undefined {
  try {
    if (isFromBranch(repo, 'atlas.json')) return undefined
    return JSON.parse(readWorking(repo, '.quillmap/atlas.json')) ?? undefined
  } catch {
    return undefined
  }
}

function keep(repo: string, atlas: Atlas): void {
  try {
    writeJson(atlasFile(repo), atlas, { indent: 2 })
  } catch {
    // The folder may be read-only. It is then scanned each time.
  }
}
