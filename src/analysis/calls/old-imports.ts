import type { DiffLine } from '../../../common/records/diff.ts'
import type { ChangedFile } from '../reading/run.ts'
import { textBefore } from '../text/docstrings.ts'
import { linesOn } from '../text/edits.ts'

const IMPORTS = /^[ \t]*(?:from\s+([\w.]+)\s+)?import\s+(?:\(([^()]*)\)|(.+))/gm
const IS_IMPORT = /^\s*(?:from|import)\s/
const IMPORTED = /([\w.]+)(?:\s+as\s+(\w+))?\s*(?:,|$|#.*)/gm
// `models.Order`
const CHAIN = /(?<![\w.'"])[A-Za-z_]\w*(?:\.\w+)*/g

/** Returns the full names of what Python code imports, by local name: `Order` stands for `shop.models.Order`. */
const importsIn = (text: string): ReadonlyMap<string, string> =>
  new Map(
    Array.from(text.matchAll(IMPORTS), ([, module, inBrackets, onLine]) =>
      Array.from((inBrackets ?? onLine ?? '').matchAll(IMPORTED), ([, name = '', as]) => {
        const local = module || as ? name : name.replace(/\..*/, '')
        return [as ?? local, module ? `${module}.${name}` : local] as const
      }),
    ).flat(),
  )

/** Returns a changed Python file with the old names of what it imports, if the change imports it in another way. */
export function withOldImports(file: ChangedFile): ChangedFile {
  const { path, content, hunks } = file
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const isEdited = lines.some(({ t, text }) => t !== ' ' && IS_IMPORT.test(text))
  if (!path.endsWith('.py') || !isEdited) return file
  const [old, now] = [importsIn(textBefore(content, hunks)), importsIn(content)]
  const removed = new Set(linesOn(lines, '-').join('\n').match(CHAIN))
  const oldName = (chain: string): string => {
    const [first = '', ...members] = chain.split('.')
    const full = now.get(first)
    if (full === undefined || removed.has(chain)) return chain
    const wanted = [full, ...members].join('.')
    for (const [local, each] of old) {
      const name = wanted === each ? local : wanted.startsWith(`${each}.`) ? local + wanted.slice(each.length) : chain
      if (name !== chain && removed.has(name)) return name
    }
    return chain
  }
  const text = content.split('\n')
  const rename = (line: DiffLine): DiffLine => {
    if (line.t !== '+' || !line.newNo || IS_IMPORT.test(line.text)) return line
    text[line.newNo - 1] = line.text.replace(CHAIN, oldName)
    return { ...line, text: text[line.newNo - 1]! }
  }
  const renamed = hunks.map((hunk) => ({ ...hunk, lines: hunk.lines.map(rename) }))
  return { ...file, hunks: renamed, content: text.join('\n') }
}
