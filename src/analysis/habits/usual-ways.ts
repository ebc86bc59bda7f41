import { basename, dirname } from 'node:path/posix'
import { once, oncePer } from '../../../common/once.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import type { Run } from '../reading/run.ts'
import type { ConfigConcern } from '../rules/config.ts'
import { type Locations, quoteUse } from './added-uses.ts'
import type { PatternCount } from './variant-counts.ts'
import { type Variant, variantFinder } from './variant-finder.ts'

export type Judged = Pick<PatternFinding, 'verdict' | 'note'>

/** A variant, with its locations in the change and its count at the base. */
export interface Use {
  variant: Variant
  locations: Locations
  count: PatternCount
}

const RARE = 0.25
const MOST = 0.5
/** The name of a file that may wrap a library for all others: `http.ts`, `api-client.ts`. */
const WRAPPER =
  /(?:^|[-_.])(?:api|client|config|db|database|dates?|env|errors?|fetch\w*|http|ids?|log|logger|logging|prisma|requests?|settings|time|transactions?|utils?|uuid|validat\w+)(?=[-_.]|[A-Z])|[a-z](?:Api|Client|Config|Errors?|Http|Ids?|Logger|Request|Settings|Utils?)\.\w+$/
/** More uses than this can't be a mistake. */
export const MANY = 50
/** Fewer uses show no habit of a single folder. */
const FEW = 5

const MANIFEST = /(?:^|\/)(?:package\.json|go\.mod|pyproject\.toml)$/

const removedIn = oncePer((hunks: readonly DiffHunk[]) =>
  hunks.flatMap(({ lines }) => lines.flatMap(({ t, text }) => (t === '-' ? quoteUse(text) : []))),
)

/** Returns the removed lines of the edit that adds a line, and what it adds up to there; undefined if it removes none. */
function editAt(hunks: readonly DiffHunk[], line: number): { removed: string[]; addedUntil: string[] } | undefined {
  for (const { lines } of hunks) {
    const at = lines.findIndex(({ t, newNo }) => t === '+' && newNo === line)
    if (at < 0) continue
    const isEdited = ({ t }: DiffHunk['lines'][number]) => t === '+' || t === '-'
    const start = lines.slice(0, at).findLastIndex((each) => !isEdited(each)) + 1
    const next = lines.slice(at).findIndex((each) => !isEdited(each))
    const edit = lines.slice(start, next < 0 ? undefined : at + next)
    if (!edit.some(({ t }) => t === '-')) return undefined
    const textsOf = (kind: string, part: typeof edit) => part.flatMap(({ t, text }) => (t === kind ? text : []))
    return { removed: textsOf('-', edit), addedUntil: textsOf('+', edit.slice(0, at - start + 1)) }
  }
  return undefined
}

/** Returns the number of uses below each folder, and in each file. */
const countsBelow = oncePer(({ files }: PatternCount) => {
  const counts = new Map<string, number>()
  for (const { path, count } of files)
    for (let folder = path; folder !== '.'; folder = dirname(folder))
      counts.set(folder, (counts.get(folder) ?? 0) + count)
  return counts
})

const mostUsed = (uses: readonly Use[]): Use =>
  uses.reduce((most, other) => (other.count.total > most.count.total ? other : most))

/** Returns a function that checks whether the change only moves or edits a use of a variant, such as the text of a log. */
export function editedCode({ reviewed, reviewedAt }: Run) {
  const removed = once(() => new Set(reviewed.flatMap(({ hunks }) => removedIn(hunks))))
  return ({ file: path, line, code }: Locations[number], variant: Variant): boolean => {
    if (removed().has(code)) return true
    const file = reviewedAt.get(path)
    const edit = file && editAt(file.hunks, line)
    if (!edit) return false
    const count = (lines: readonly string[]) => variantFinder([variant])(lines.join('\n'), file.content).length
    return count(edit.removed) >= count(edit.addedUntil)
  }
}

/** Returns a function that checks whether a use continues what the code around it did before the change. */
export function oldCode({ files, baseFiles }: Run) {
  const packages = once(() => {
    // The change may add a package.
    const paths = [...baseFiles, ...files.map(({ path }) => path)]
    return new Set(paths.filter((path) => MANIFEST.test(path)).map(dirname))
  })
  const packageOf = (path: string): string => {
    const folder = dirname(path)
    return folder === '.' || packages().has(folder) ? folder : packageOf(folder)
  }
  const countIn = (folder: string, { count }: Use) => countsBelow(count).get(folder) ?? 0
  return ({ file }: Locations[number], use: Use, uses: readonly Use[]): boolean => {
    const isUsualIn = (folder: string, least: number, share = RARE) => {
      const own = countIn(folder, use)
      return own >= least && own / uses.reduce((sum, other) => sum + countIn(folder, other), 0) >= share
    }
    // Some files always did it this way.
    if (isUsualIn(file, 1, MOST)) return true
    // A page and its server are packages with habits of their own, and so may be the files of a folder.
    const [folder, home] = [dirname(file), packageOf(file)]
    const isUnknownIn = (folder: string) => use.count.total > 0 && countIn(folder, mostUsed(uses)) === 0
    return (home !== '.' && (isUsualIn(home, 1) || isUnknownIn(home))) || (folder !== '.' && isUsualIn(folder, FEW))
  }
}

/** Returns a function that checks whether the change removes most uses of the usual variant, and so replaces it. */
export function replacesUsual({ reviewed }: Run): (uses: readonly Use[]) => boolean {
  const removed = once(() =>
    reviewed
      .flatMap(({ hunks }) => hunks.flatMap(({ lines }) => lines.flatMap(({ t, text }) => (t === '-' ? text : []))))
      .join('\n'),
  )
  return (uses) => {
    const { variant, count } = mostUsed(uses)
    return variantFinder([variant])(removed()).length > count.total / 2
  }
}

/** Without locations, the use follows a habit. Returns undefined if the repository has none. */
export function judgedByHabit(
  { label }: ConfigConcern,
  { variant, count, locations }: Use,
  uses: readonly Use[],
): Judged | undefined {
  const all = uses.reduce((sum, other) => sum + other.count.total, 0)
  const usual = mostUsed(uses)
  const usualCount = `${usual.count.total}×`
  if (usual.count.total === 0 ? variant.isMakeshift : usual.variant.isMakeshift && !variant.isMakeshift)
    return undefined
  if (all === 0) return { verdict: 'first', note: `First use of ${label.toLowerCase()} in this repo.` }
  if (count.total === 0 && locations.length === 0) return undefined
  if (count.total === 0)
    return {
      verdict: 'new',
      note: `Repo uses ${usual.variant.label} (${usualCount}); this change introduces ${variant.label}.`,
    }
  // A module that wraps a library for all others may use more of it.
  const isWrapped = locations.every(
    ({ file }) => WRAPPER.test(basename(file)) && count.files.some(({ path }) => path === file),
  )
  const isCommon = count.total > MANY && !variant.isMakeshift
  if (count.total / all < RARE && !isWrapped && !isCommon)
    return {
      verdict: 'rare',
      note: `${variant.label} is uncommon here (${count.total}× vs ${usual.variant.label} ${usualCount}).`,
    }
  const [wrapper, ...others] = count.files
  const isWrapper = wrapper && others.length === 0 && !variant.isMakeshift && WRAPPER.test(basename(wrapper.path))
  if (isWrapper && locations.length > 0 && !locations.some(({ file }) => file === wrapper.path))
    return {
      verdict: 'rare',
      note: `${variant.label} is only used inside ${wrapper.path} today (a wrapper?); this change uses it directly.`,
    }
  const files = `${count.files.length} ${count.files.length > 1 ? 'files' : 'file'}`
  return { verdict: 'follows', note: `Matches the existing ${variant.label} pattern (${count.total}× in ${files}).` }
}
