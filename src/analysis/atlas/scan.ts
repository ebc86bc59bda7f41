import { basename, join } from 'node:path'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { SuggestedProfile } from '../../../common/records/profile.ts'
import { writeJson } from '../../base/json-file.ts'
import { listBaseFiles, readWorking } from '../../git/files.ts'
import { lookForHiddenText } from '../../git/hidden-text.ts'
import { parseListing } from '../../git/listing.ts'
import { dir } from '../../git/own-folder.ts'
import { repoRoot } from '../../git/repo-root.ts'
import { git } from '../../git/run-git.ts'
import { textsAt } from '../../git/texts-at.ts'
import { LANGUAGES } from '../../packs/registry.ts'
import { IGNORE } from '../../packs/shared/project.ts'
import { analyzeConfig, profileSource } from '../reading/config.ts'
import { rulesOf } from '../reading/rule-files.ts'
import { READER_GLOBS } from '../reading/run.ts'
import { keepingTexts } from '../reading/source-text.ts'
import { conventionsOf } from './conventions.ts'
import { graphqlOf, languagesOf, stackOf } from './stack.ts'
import { suggestProfile } from './suggest-profile.ts'
import { tablesOf } from './tables.ts'
import { usageOf } from './usage.ts'

export interface ScanOptions {
  /** Scans again even when the atlas of this commit was kept. */
  force?: boolean
}

const VERSION = 5
const MAX_FILES = 60_000
// In characters.
const MOST_KEPT = 256 * 1024 * 1024
const CODE = /\.(?:tsx?|jsx?|mjs|cjs|py|rb|go|graphql|gql|sql|prisma)$/

/** What there is to know of the repository that holds a folder, at its HEAD. It waits for git: call it off the event loop. */
export function scan(folder: string, { force = false }: ScanOptions = {}): Atlas {
  const repo = repoRoot(folder)
  const head = git(repo, ['rev-parse', '--verify', '--quiet', 'HEAD'], { allowFail: true }).trim() || 'none'
  const kept = force ? undefined : keptAtlas(repo)
  if (kept?.head === head && kept.version === VERSION) return kept
  const atlas = readAtlas(repo, head)
  keep(repo, atlas)
  return atlas
}

function readAtlas(repo: string, head: string): Atlas {
  const started = Date.now()
  for (const reader of LANGUAGES) reader.prepare?.(repo)
  const listed = listBaseFiles(repo, head)
  const all = listed.filter((path) => !IGNORE.test(path))
  const scanned = all.slice(0, MAX_FILES)
  // A schema that a tool wrote out is no code, but nothing lists the tables more fully.
  const dumps = listed.filter((path) => path.endsWith('.sql') && /schema/i.test(path) && IGNORE.test(path))
  lookForHiddenText(repo, listed, READER_GLOBS)
  const read = committedTexts(repo, head)
  const config = analyzeConfig(repo, { paths: scanned, read })
  const { rules } = rulesOf(scanned, read)
  const tables = tablesOf([...scanned, ...dumps], read)
  const usage = usageOf(scanned, tables, config, read)
  const conventions = conventionsOf(repo, head, config.concerns, rules)
  const data = conventions.find(({ id }) => id === 'db')
  const source = profileSource(repo)
  const atlas: Atlas = {
    version: VERSION,
    repo: basename(repo),
    head,
    scannedAt: new Date(started).toISOString(),
    ms: 0,
    files: { total: all.length, scanned: scanned.length, code: scanned.filter((path) => CODE.test(path)).length },
    languages: languagesOf(scanned),
    stack: stackOf(all, read),
    tables: tables.sort((a, b) => b.readers.length + b.writers.length - a.readers.length - a.writers.length),
    dataAccess: data ? { established: data.established, variants: data.variants } : null,
    ...usage,
    graphql: graphqlOf(scanned, read),
    conventions,
    rules,
    ruleFiles: [...new Set(rules.map(({ file }) => file))],
    profileSource: source,
    ...(source === null && { suggestedProfile: suggestion(repo) }),
  }
  return { ...atlas, ms: Date.now() - started }
}

/** An atlas is worth having without a suggestion too. */
function suggestion(repo: string): SuggestedProfile | null {
  try {
    return suggestProfile(repo)
  } catch {
    return null
  }
}

/**
 * Gives the texts of HEAD's files. They are read from the worktree, which is faster, apart from those that somebody is at
 * work on there.
 */
function committedTexts(repo: string, head: string): (path: string) => string {
  const texts = new Map<string, string>()
  const changed = parseListing(
    git(repo, ['diff', '--name-only', '--no-renames', '--no-ext-diff', '-z', head, '--'], { allowFail: true }),
  )
  for (const path of changed) texts.set(path, '')
  for (const [path, text] of textsAt(repo, head, changed)) texts.set(path, text)
  return keepingTexts(repo, texts, MOST_KEPT)
}

const atlasFile = (repo: string): string => join(dir(repo), 'atlas.json')

function keptAtlas(repo: string): Atlas | undefined {
  try {
    return JSON.parse(readWorking(repo, '.quillmap/atlas.json')) ?? undefined
  } catch {
    return undefined
  }
}

/** A folder that nobody may write to is scanned each time. */
function keep(repo: string, atlas: Atlas): void {
  try {
    writeJson(atlasFile(repo), atlas, { indent: 2 })
  } catch {
    // It only costs the next scan's time.
  }
}
