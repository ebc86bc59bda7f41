import { lineAt, type SchemaTable } from '../../contract.ts'

export const XORM_TAG = /\bxorm:"/

export const snake = (name: string): string =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .replace(/([A-Z]+)([A-Z][a-z])/g, '$1_$2')
    .toLowerCase()

const TABLE_METHOD = /func\s*\(\s*(?:\w+\s+)?\*?\s*(\w+)\s*\)\s*TableName\s*\(\s*\)\s*string\s*\{\s*return\s+("?)(\w+)/g
const constantIn = (text: string, name: string) =>
  new RegExp(`\\b${name}\\s*(?:string\\s*)?=\\s*"(\\w+)"`).exec(text)?.[1]
// Excludes structs that end on their first line: the match would include the next one.
const STRUCTS = /^type[ \t]+(\w+)[ \t]+struct[ \t]*\{(?!.*\})([\s\S]*?)^\}/gm
const FIELD = /^[ \t]+([A-Z]\w*)[ \t]+[\w.*[\]]/gm

/** Returns the tables of structs that `isModel` accepts, and of those that name their table. `nameOf` returns the default name. */
export function storedStructs(
  text: string,
  isModel: (struct: string, body: string) => boolean,
  source: string,
  nameOf: (struct: string) => string,
): SchemaTable[] {
  const named = new Map(
    [...text.matchAll(TABLE_METHOD)].flatMap(([, type = '', quote, name = '']): [string, string][] => {
      const table = quote ? name : constantIn(text, name)
      return table ? [[type, table]] : []
    }),
  )
  return [...text.matchAll(STRUCTS)].flatMap(({ index, 1: struct = '', 2: body = '' }): SchemaTable[] => {
    if (!named.has(struct) && !isModel(struct, body)) return []
    return [
      {
        name: named.get(struct) ?? nameOf(struct),
        source,
        line: lineAt(text, index),
        fields: [...body.matchAll(FIELD)].map(([, field = '']) => snake(field)),
        aliases: [struct],
      },
    ]
  })
}
