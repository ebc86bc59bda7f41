import { oncePer } from '../../../common/once.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { type OpRule, quoted } from '../../packs/contract.ts'
import { SCHEMAS } from '../../packs/registry.ts'
import { ofLastText } from '../../packs/shared/last-text.ts'
import { parenthesesAt } from '../../packs/shared/parentheses.ts'
import type { Run } from '../reading/run.ts'

/** The tables of the atlas, and those that the change declares. */
export interface TableNames {
  /** By key: the name as spelled in the schema. */
  spellings: ReadonlyMap<string, string>
  /** By key: the kinds of its declarations, such as "Mongoose model". */
  sources: ReadonlyMap<string, ReadonlySet<string>>
  /** By the key of an alias: the key of its table. */
  aliases: ReadonlyMap<string, string>
  /** Targets ("table:" and the key) that the change creates or a changed schema declares. */
  created: ReadonlySet<string>
}

const CREATED = [
  /\bCREATE\s+TABLE\s+(?:IF\s+NOT\s+EXISTS\s+)?(?:["`]?\w+["`]?\.)?["`]?(\w+)/i,
  // In a Prisma schema.
  /^\s*model\s+(\w+)\s*\{/,
]

/** Normalizes a name, so that `order_items` and `OrderItems` have the same key. */
export const tableKey = (name: string): string => name.toLowerCase().replaceAll('_', '')

/** Returns the keys of the tables that a model may have by default: `Order` and `orders`. */
export const keysOfModel = (name: string): string[] => {
  const key = tableKey(name)
  return [key, `${key}s`, key.replace(/y$/, 'ies')]
}

/** Combines the tables of the atlas with those that the change declares. The atlas determines the spelling. */
export function tableNames({ atlas, files, reviewed }: Pick<Run, 'atlas' | 'files' | 'reviewed'>): TableNames {
  const defined = files.flatMap(({ path, content }) =>
    content ? SCHEMAS.filter((schema) => schema.files(path)).flatMap((schema) => schema.tables(content, path)) : [],
  )
  const created = reviewed.flatMap(({ hunks }) => createdIn(hunks))
  const spellings = new Map<string, string>()
  const sources = new Map<string, Set<string>>()
  const aliases = new Map<string, string>()
  for (const { name, aliases: others = [], ...table } of [...(atlas?.tables ?? []), ...defined]) {
    const own = tableKey(name)
    // The atlas knows the tables of models.
    const key = 'sources' in table ? own : (aliases.get(own) ?? own)
    if (!spellings.has(key)) spellings.set(key, name)
    const from = 'sources' in table ? table.sources.map(({ source }) => source) : [table.source]
    sources.set(key, new Set([...(sources.get(key) ?? []), ...from]))
    for (const other of others.map(tableKey)) if (other !== key && !aliases.has(other)) aliases.set(other, key)
  }
  const names = [...created, ...defined.map(({ name }) => name)]
  return { spellings, sources, aliases, created: new Set(names.map(targetOf)) }
}

const createdIn = oncePer((hunks: readonly DiffHunk[]) =>
  hunks.flatMap(({ lines }) =>
    lines.flatMap(({ t, text }) => (t === '+' ? CREATED.flatMap((created) => created.exec(text)?.[1] ?? []) : [])),
  ),
)

const targetOf = (name: string): string => `table:${tableKey(name)}`

/** Finds the table behind a name in a file: its target ("table:" and the key), and its name as in the schema. */
export function tableRef(name: string, text: string, tables: TableNames): { target: string; label: string } {
  const { spellings, aliases } = tables
  const named = tableKey(name)
  const key = aliases.get(named) ?? named
  const found = spellings.has(key) ? key : (tableOfVariable(name, text, tables) ?? key)
  return { target: `table:${found}`, label: spellings.get(found) ?? name }
}

const CLASS = '(?:[a-z]\\w*\\.)?([A-Z]\\w*)'

/** Returns the classes whose objects a variable may hold. */
export function classesHeld(name: string, text: string): string[] {
  if (!/^[a-z_]/.test(name)) return []
  const variable = quoted(name)
  const holds = [
    `(?<![\\w$])${variable}\\s*:?=\\s*(?:await\\s+)?(?:new\\s+)?(?:make\\()?&?(?:\\[\\])?\\*?${CLASS}[.({,)]`,
    `\\bvar\\s+${variable}\\s+(?:\\[\\])?\\*?${CLASS}`,
    `[(,]\\s*${variable}\\s+(?:\\[\\])?\\*?${CLASS}\\s*[,)]`,
  ]
  return holds.flatMap((pattern) => new RegExp(pattern).exec(text)?.[1] ?? [])
}

/** Returns the key of the table behind a variable, which holds a row or an object that reads or writes rows. */
function tableOfVariable(name: string, text: string, tables: TableNames, levels = 1): string | undefined {
  const { spellings, aliases } = tables
  const variable = `(?<![\\w$])${quoted(name)}`
  const known = (model = '') =>
    [aliases.get(tableKey(model)) ?? [], keysOfModel(model)].flat().find((key) => spellings.has(key))
  // `db.Model(&Order{})`
  const struct = /^[A-Z]/.test(name) && new RegExp(`&(?:\\w+\\.)?${quoted(name)}\\{`).test(text) ? [name] : []
  const models = [...struct, ...classesHeld(name, text)].map(known)
  const accessor = new RegExp(`${variable}(Writer|Reader)\\s*=\\s*new\\s+(\\w+)\\1\\b`).exec(text)?.[2]
  // `usersRepository: Repository<User>`, as injected by frameworks
  const typed = new RegExp(`${variable}(?:Repository|Repo|Model)\\s*[?!]?:\\s*[\\w.]+<\\s*(?:typeof\\s+)?(\\w+)`).exec(
    text,
  )?.[1]
  // The variable of a loop over a list.
  const list = new RegExp(`${variable}\\s*(?::=\\s*range|\\s(?:in|of))\\s+(\\w+)\\s*\\)?\\s*[:{]`).exec(text)?.[1]
  const listed = list && levels > 0 ? tableOfVariable(list, text, tables, levels - 1) : undefined
  return models.find(Boolean) ?? known(accessor) ?? known(typed) ?? listed
}

// `WITH RECURSIVE recent (id) AS (SELECT …)`, `.with('recent', …)`. The SQL may be put together from several strings.
const NAMED_QUERY =
  /\b(\w+)\s*(?:\([\w\s,]*\)\s*)?AS\s+(?:(?:NOT\s+)?MATERIALIZED\s*)?["'`+\s]*\(|\bWITH\s+(?:RECURSIVE\s+)?(\w+)|(?:\.with\w*|(?<!\w)\w*cte)\(\s*(?:name\s*=\s*)?["'](\w+)/gi

/** Returns the names of common table expressions. */
const queriesIn = ofLastText(
  (text) =>
    new Set(
      Array.from(text.matchAll(NAMED_QUERY), ([, named, first, built]) =>
        (named ?? first ?? built ?? '').toLowerCase(),
      ),
    ),
)

/** Whether a name refers to a common table expression, and not to a table. */
export const isQuery = (name: string, text: string, { spellings }: TableNames): boolean =>
  queriesIn(text).has(name.toLowerCase()) && (!spellings.has(tableKey(name)) || hidesTable(name, text))

/** Whether `WITH orders AS (SELECT … FROM events)` hides a table of the same name. It may also read that table. */
function hidesTable(name: string, text: string): boolean {
  const begin = new RegExp(`\\b${quoted(name)}\\s+AS\\s+(?:(?:NOT\\s+)?MATERIALIZED\\s*)?(?=\\()`, 'i').exec(text)
  if (!begin) return false
  const body = parenthesesAt(text, begin.index + begin[0].length)?.all
  return !!body && !new RegExp(`\\b(?:FROM|JOIN)\\s+\\W?${quoted(name)}\\b`, 'i').test(body)
}

/** Whether the table of a target is known. If `weak` is a string, only this kind of declaration counts. */
export function isKnownTable(target: string, { sources }: TableNames, weak?: OpRule['weak']): boolean {
  const declared = sources.get(target.slice('table:'.length))
  return !!declared && (typeof weak !== 'string' || declared.has(weak))
}

/** Whether a target can exist. Tables must be known or created by the change, unless no tables are known at all. */
export function isTable(target: string, tables: TableNames): boolean {
  const { spellings, created } = tables
  return !target.startsWith('table:') || spellings.size === 0 || isKnownTable(target, tables) || created.has(target)
}
