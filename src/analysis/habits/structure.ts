import { basename, dirname, join } from 'node:path/posix'
import { oncePer } from '../../../common/once.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import type { ChangedFile } from '../reading/run.ts'
import { BARREL_COMMENT_LINE } from '../text/comment-lines.ts'

/** A finding that has no title yet. `kw` are the words that written rules may use for it. */
export type UntitledFinding = Omit<PatternFinding, 'title'> & { kw?: readonly string[] }

const INDEX = /(?:^|\/)index\.[tj]sx?$/
const PASSED_ON = /^\s*export\s+(?:\*|\{[^}]*\}|type\s+\{[^}]*\})\s+from\s/

/** The most frequent suffix of the file names in a folder. */
interface Habit {
  suffix: string
  count: number
  siblings: readonly string[]
}

// The share of files from which on a suffix is the convention of its folder. The same goes for index files in the
// folders next to each other.
const HABIT = 0.6
// The number of folders or files from which on their common name is a convention.
const MANY_FOLDERS = 3
// The number of index files from which on another one isn't new, wherever they are.
const MANY_INDEXES = 10
const MANY_FILES = 3
/** Frameworks derive the address from the folder, so each new route needs one. */
const ROUTE = /(?:^|\/)(?:app|routes)\/.+\/(?:page|route|layout|\+(?:page|server|layout)[\w.]*)\.\w+$/

/** Returns the names of the files and of the inner folders of each folder. */
const foldersWith = oncePer((paths: readonly string[]) => {
  const names = new Map<string, string[]>()
  const folders = new Map<string, Set<string>>()
  for (const path of paths) {
    const folder = dirname(path)
    const beside = names.get(folder)
    if (beside) beside.push(basename(path))
    else names.set(folder, [basename(path)])
  }
  for (const folder of names.keys())
    for (let inner = folder; inner !== '.'; inner = dirname(inner)) {
      const parent = dirname(inner)
      folders.set(parent, (folders.get(parent) ?? new Set()).add(basename(inner)))
    }
  return { names, folders }
})

/** Finds barrel files and new folders, and compares new file names with those next to them. */
export function checkStructure(files: readonly ChangedFile[], baseFiles: readonly string[]): UntitledFinding[] {
  const added = files.filter(({ status }) => status === 'added')
  if (added.length === 0) return []
  const { names, folders } = foldersWith(baseFiles)
  const addedTo = new Set(added.map(({ path }) => dirname(path)))
  const habits = new Map(Array.from(addedTo, (folder) => [folder, habitOf(names.get(folder))]))
  const paths = new Set(added.map(({ path }) => path))
  return [
    ...added.flatMap((file) => barrel(file, names, folders)),
    ...added.flatMap(({ path }) =>
      names.has(dirname(path))
        ? naming(path, habits.get(dirname(path)), paths)
        : newFolder(path, paths, names, folders),
    ),
  ]
}

function barrel(
  { path, content }: ChangedFile,
  names: ReadonlyMap<string, readonly string[]>,
  folders: ReadonlyMap<string, ReadonlySet<string>>,
): UntitledFinding[] {
  if (!INDEX.test(path)) return []
  const lines = content.split('\n').filter((line) => line.trim() !== '' && !BARREL_COMMENT_LINE.test(line))
  const [first] = lines
  if (first === undefined || !lines.every((line) => PASSED_ON.test(line))) return []
  const parent = dirname(dirname(path))
  const beside = [...(folders.get(parent) ?? [])]
  const alike = beside.filter((folder) => names.get(join(parent, folder))?.includes(basename(path)))
  const isHabit = alike.length > 0 && alike.length / beside.length >= HABIT
  const isCommon = () => [...names.values()].filter((each) => each.includes(basename(path))).length >= MANY_INDEXES
  return [
    {
      id: `barrel:${path}`,
      concern: 'Project structure',
      variant: 'barrel file',
      kw: ['barrel'],
      verdict: isHabit || isCommon() ? 'follows' : 'new',
      note: `${path} only re-exports other files (a barrel file).`,
      locations: [{ file: path, line: 1, code: first.trim() }],
      baseline: [],
    },
  ]
}

/** Returns a file that a new folder at the top shares with many others, like `urls.py` in a Django project. */
function sharedFile(
  folder: string,
  added: ReadonlySet<string>,
  names: ReadonlyMap<string, readonly string[]>,
  folders: ReadonlyMap<string, ReadonlySet<string>>,
): { file: string; count: number } | undefined {
  const others = [...(folders.get('.') ?? [])]
  return [...added]
    .filter((path) => dirname(path) === folder)
    .map((path) => basename(path))
    .map((file) => ({ file, count: others.filter((other) => names.get(other)?.includes(file)).length }))
    .find(({ count }) => count >= MANY_FOLDERS)
}

function newFolder(
  path: string,
  added: ReadonlySet<string>,
  names: ReadonlyMap<string, readonly string[]>,
  folders: ReadonlyMap<string, ReadonlySet<string>>,
): UntitledFinding[] {
  const folder = dirname(path)
  if (folder === '.') return []
  // A folder in a new one is as usual as that one.
  let parent = dirname(folder)
  while (parent !== '.' && !names.has(parent) && !folders.has(parent)) parent = dirname(parent)
  // Top-level folders have little in common, so a new one doesn't follow a habit.
  const beside = parent === '.' ? 0 : [...(folders.get(parent) ?? [])].filter((name) => !name.includes('.')).length
  const name = basename(folder)
  const alike = [...folders.values()].filter((inner) => inner.has(name)).length
  const sharing =
    parent === '.' && alike < MANY_FOLDERS ? sharedFile(folder.split('/', 1)[0]!, added, names, folders) : undefined
  const note = () => {
    if (beside > 0) return `New folder next to ${beside} existing ${beside > 1 ? 'ones' : 'one'} in ${parent}/.`
    if (alike >= MANY_FOLDERS) return `New folder, like ${alike} others named ${name}/.`
    if (sharing) return `New folder, like ${sharing.count} others with ${sharing.file}.`
    return `New directory ${folder}/ (no existing files there).`
  }
  return [
    {
      id: `dir:${folder}`,
      concern: 'Project structure',
      variant: `${folder}/`,
      verdict: beside > 0 || alike >= MANY_FOLDERS || sharing || ROUTE.test(path) ? 'follows' : 'new',
      note: note(),
      locations: [nameOf(path)],
      baseline: [],
    },
  ]
}

// These files belong to others, next to them.
const ADDITION = /\.(?:d|min|spec|stories|test)\.\w+$/

/** Returns ".service.ts" for `orders.service.ts`; undefined if the name has a single extension. */
function suffixOf(name: string): string | undefined {
  const parts = name.split('.')
  return parts.length > 2 && !ADDITION.test(name) ? `.${parts.slice(-2).join('.')}` : undefined
}

function habitOf(siblings: readonly string[] = []): Habit | undefined {
  const counts = new Map<string, number>()
  for (const suffix of siblings.map(suffixOf)) if (suffix) counts.set(suffix, (counts.get(suffix) ?? 0) + 1)
  const [top] = [...counts].sort(([, a], [, b]) => b - a)
  return top && { suffix: top[0], count: top[1], siblings }
}

function naming(path: string, habit: Habit | undefined, added: ReadonlySet<string>): UntitledFinding[] {
  if (!habit) return []
  const { suffix, count, siblings } = habit
  const folder = dirname(path)
  const name = basename(path)
  const finding = { id: `naming:${path}`, concern: 'File naming', variant: name, locations: [nameOf(path)] }
  if (suffixOf(name) === suffix)
    return [{ ...finding, verdict: 'follows', note: `Follows the *${suffix} naming in ${folder}/.`, baseline: [] }]
  // `1_orders.down.sql` belongs to `1_orders.up.sql`.
  const own = suffixOf(name)
  const companion = own && path.slice(0, -own.length) + suffix
  const isCompanion = !!companion && (added.has(companion) || siblings.includes(basename(companion)))
  if (isCompanion || count < MANY_FILES || count / siblings.length < HABIT) return []
  const note = `Siblings in ${folder}/ are named *${suffix} (${count}/${siblings.length}); ${name} isn't.`
  const examples = siblings.slice(0, 3).map((sibling) => join(folder, sibling))
  return [{ ...finding, verdict: 'new', note, baseline: [{ label: `*${suffix}`, count, examples }] }]
}

const nameOf = (path: string) => ({ file: path, line: 1, code: basename(path) })
