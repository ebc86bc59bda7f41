import type { DiffLine } from '../../../common/records/diff.ts'
import { type OpRule, quoted } from '../../packs/contract.ts'
import { SCHEMAS } from '../../packs/registry.ts'
import { ofLastText } from '../../packs/shared/last-text.ts'
import type { Run } from '../reading/run.ts'

/** The tables that a run knows. */
export interface TableNames {
  /** By key, as the schema spells them. */
  spellings: ReadonlyMap<string, string>
  /** By key, the sorts of declaration that it has, such as "Mongoose model". */
  sources: ReadonlyMap<string, ReadonlySet<string>>
  /** Keys of other names to keys of tables. */
  aliases: ReadonlyMap<string, string>
  /** Targets ("table:" and the key) that the change creates. */
  created: ReadonlySet<string>
}

const CREATED = [
  /\bCREATE\s+TABLE\s+(?:IF\s+NOT\s+EXISTS\s+)?(?:["`]?\w+["`]?\.)?["`]?(\w+)/i,
  // As Prisma's schema declares one.
  /^\s*model\s+(\w+)\s*\{/,
]

/** A name in the form in which all its spellings meet. */
export const tableKey = (name: string): string => name.toLowerCase().replaceAll('_', '')

/** The tables of the atlas and those that the change defines or creates; of these, the atlas knows better how they are spelt. */
export function tableNames({ atlas, files, reviewed }: Pick<Run, 'atlas' | 'files' | 'reviewed'>): TableNames {
  const defined = files.flatMap(({ path, content }) =>
    content ? SCHEMAS.filter((schema) => schema.files(path)).flatMap((schema) => schema.tables(content, path)) : [],
  )
  const created = reviewed.flatMap(({ hunks }) => hunks.flatMap(({ lines }) => lines.flatMap(createdIn)))
  const spellings = new Map<string, string>()
  const sources = new Map<string, Set<string>>()
  const aliases = new Map<string, string>()
  for (const { name, aliases: others = [], ...table } of [...(atlas?.tables ?? []), ...defined]) {
    const key = tableKey(name)
    if (!spellings.has(key)) spellings.set(key, name)
    const from = 'sources' in table ? table.sources.map(({ source }) => source) : [table.source]
    sources.set(key, new Set([...(sources.get(key) ?? []), ...from]))
    for (const other of others.map(tableKey)) if (other !== key && !aliases.has(other)) aliases.set(other, key)
  }
  const names = [...created, ...defined.map(({ name }) => name)]
  return { spellings, sources, aliases, created: new Set(names.map(targetOf)) }
}

function createdIn({ t, text }: DiffLine): string[] {
  return t === '+' ? CREATED.flatMap((created) => created.exec(text)?.[1] ?? []) : []
}

const targetOf = (name: string): string => `table:${tableKey(name)}`

/** The table that a name stands for in a file's text: the target ("table:" and the key), and the schema's spelling. */
export function tableRef(name: string, text: string, tables: TableNames): { target: string; label: string } {
  const { spellings, aliases } = tables
  const named = tableKey(name)
  const key = aliases.get(named) ?? named
  const found = spellings.has(key) ? key : (tableOfVariable(name, text, tables) ?? key)
  return { target: `table:${found}`, label: spellings.get(found) ?? name }
}

/** The table behind a variable that holds a model, or a class that reads or writes one. */
function tableOfVariable(name: string, text: string, tables: TableNames, levels = 1): string | undefined {
  const { spellings, aliases } = tables
  const variable = `(?<![\\w$])${quoted(name)}`
  const known = (model = '') => {
    const key = aliases.get(tableKey(model)) ?? tableKey(model)
    return spellings.has(key) ? key : undefined
  }
  const type = '(?:[a-z]\\w*\\.)?([A-Z]\\w*)'
  const holds = [
    `${variable}\\s*:?=\\s*(?:await\\s+)?(?:new\\s+)?&?(?:\\[\\])?\\*?${type}[.({]`,
    `\\bvar\\s+${quoted(name)}\\s+(?:\\[\\])?\\*?${type}`,
    `[(,]\\s*${quoted(name)}\\s+(?:\\[\\])?\\*?${type}\\s*[,)]`,
  ]
  const models = /^[a-z_]/.test(name) ? holds.map((pattern) => known(new RegExp(pattern).exec(text)?.[1])) : []
  const accessor = new RegExp(`${variable}(Writer|Reader)\\s*=\\s*new\\s+(\\w+)\\1\\b`).exec(text)?.[2]
  // `usersRepository: Repository<User>`, as frameworks hand it in
  const typed = new RegExp(`${variable}(?:Repository|Repo|Model)\\s*[?!]?:\\s*[\\w.]+<\\s*(?:typeof\\s+)?(\\w+)`).exec(
    text,
  )?.[1]
  // One of a list that a loop goes through.
  const list = new RegExp(`${variable}\\s*(?::=\\s*range|\\s(?:in|of))\\s+(\\w+)\\s*\\)?\\s*[:{]`).exec(text)?.[1]
  const listed = list && levels > 0 ? tableOfVariable(list, text, tables, levels - 1) : undefined
  return models.find(Boolean) ?? known(accessor) ?? known(typed) ?? listed
}

/** The names by which SQL in a text calls what a query finds: `WITH recent AS (SELECT …)`. */
const queriesIn = ofLastText(
  (text) =>
    new Set(
      Array.from(text.matchAll(/\b(\w+)\s+AS\s+(?:(?:NOT\s+)?MATERIALIZED\s+)?\(/gi), ([, name = '']) =>
        name.toLowerCase(),
      ),
    ),
)

/** Whether a name is that of a query in the text, and no table has it. */
export const isQuery = (name: string, text: string, { spellings }: TableNames): boolean =>
  !spellings.has(tableKey(name)) && queriesIn(text).has(name.toLowerCase())

/** Whether the schema is known to have the table of a target; `weak` may say by which sort of declaration. */
export function isKnownTable(target: string, { sources }: TableNames, weak?: OpRule['weak']): boolean {
  const declared = sources.get(target.slice('table:'.length))
  return !!declared && (typeof weak !== 'string' || declared.has(weak))
}

/** Whether a target can be real: all but tables are, and a table is when none is known, or it is known or created here. */
export function isTable(target: string, tables: TableNames): boolean {
  const { spellings, created } = tables
  return !target.startsWith('table:') || spellings.size === 0 || isKnownTable(target, tables) || created.has(target)
}
