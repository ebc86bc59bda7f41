import { once } from '../../../common/once.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import { languageOf } from '../../packs/registry.ts'
import type { ChangedFile } from '../reading/run.ts'
import { textBefore } from '../text/docstrings.ts'
import { linesOn } from '../text/edits.ts'
import { importedNames } from '../text/imported-names.ts'

// `from shop.models import Order`
const IMPORTS = /^[ \t]*(?:from\s+([\w.]+)\s+)?import\s+(?:\(([^()]*)\)|(.+))/gm
const IS_IMPORT = /^\s*(?:from|import)\s|\brequire\(/
// `Order as ShopOrder,`
const IMPORTED = /([\w.]+)(?:\s+as\s+(\w+))?\s*(?:,|$|#.*)/gm
// `models.Order`
const CHAIN = /(?<![\w$.'"])[A-Za-z_$][\w$]*(?:\.[\w$]+)*/g
// `const { list } = require('./orders')`, `import orders = require('./orders')`
const REQUIRE = /^(?:const|let|var|import)\s+(?:([\w$]+)|\{([^{}]*)\})\s*=\s*require\(\s*['"]([^'"\n]+)['"]\s*\)/gm

/** Returns the full names of what code imports, by local name: `Order` stands for `shop.models.Order`. */
const importsIn = (path: string, text: string): ReadonlyMap<string, string> =>
  path.endsWith('.py') ? importsInPython(text) : importsInScript(text)

const importsInScript = (text: string): ReadonlyMap<string, string> =>
  new Map([
    ...importedNames(text).map(
      ({ local, name, specifier }) => [local, name ? `${specifier}.${name}` : specifier] as const,
    ),
    ...Array.from(text.matchAll(REQUIRE), ([, whole, listed = '', specifier = '']) =>
      whole
        ? [[whole, specifier] as const]
        : Array.from(
            listed.matchAll(/([\w$]+)(?:\s*:\s*([\w$]+))?/g),
            ([, name = '', local = name]) => [local, `${specifier}.${name}`] as const,
          ),
    ).flat(),
  ])

const importsInPython = (text: string): ReadonlyMap<string, string> =>
  new Map(
    Array.from(text.matchAll(IMPORTS), ([, module, inBrackets, onLine]) =>
      Array.from((inBrackets ?? onLine ?? '').matchAll(IMPORTED), ([, name = '', as]) => {
        const local = module || as ? name : name.replace(/\..*/, '')
        return [as ?? local, module ? `${module}.${name}` : local] as const
      }),
    ).flat(),
  )

const isIn = (name: string, module: string): boolean => name === module || name.startsWith(`${module}.`)

/** Returns a changed file with the old names of what it imports, if the change imports it in another way. */
export function withOldImports(file: ChangedFile): ChangedFile {
  const { path, content, hunks } = file
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const isEdited = lines.some(({ t, text }) => t !== ' ' && IS_IMPORT.test(text))
  const removed = new Set(linesOn(lines, '-').join('\n').match(CHAIN))
  if (!isEdited || removed.size === 0 || languageOf(path).id === 'go') return file
  const [old, now] = [importsIn(path, textBefore(content, hunks)), importsIn(path, content)]
  const isReimported = (local: string, full: string) =>
    [...old].some(([name, each]) => (name !== local || each !== full) && (isIn(each, full) || isIn(full, each)))
  // Most changes only add and remove imports.
  const reimported = new Map([...now].filter(([local, full]) => isReimported(local, full)))
  if (reimported.size === 0) return file
  const oldName = (chain: string): string => {
    const [first = '', ...members] = chain.split('.')
    const full = reimported.get(first)
    if (full === undefined || removed.has(chain)) return chain
    const wanted = [full, ...members].join('.')
    for (const [local, each] of old) {
      const name = wanted === each ? local : wanted.startsWith(`${each}.`) ? local + wanted.slice(each.length) : chain
      if (name !== chain && removed.has(name)) return name
    }
    return chain
  }
  return withTexts(file, ({ t, text }) => (t === '+' && !IS_IMPORT.test(text) ? text.replace(CHAIN, oldName) : text))
}

/**
 * Returns a changed file with other texts on its changed lines. Everything without another text remains the same object,
 * because results are cached for it.
 */
export function withTexts(file: ChangedFile, textOf: (line: DiffLine) => string): ChangedFile {
  const now = once(() => file.content.split('\n'))
  const hunks = file.hunks.map((hunk) => {
    const lines = hunk.lines.map((line) => {
      const text = line.t === ' ' ? line.text : textOf(line)
      if (text === line.text) return line
      if (line.newNo) now()[line.newNo - 1] = text
      return { ...line, text }
    })
    return lines.some((line, at) => line !== hunk.lines[at]) ? { ...hunk, lines } : hunk
  })
  return hunks.some((hunk, at) => hunk !== file.hunks[at]) ? { ...file, hunks, content: now().join('\n') } : file
}
