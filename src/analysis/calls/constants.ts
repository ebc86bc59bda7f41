import { once, oncePer } from '../../../common/once.ts'
import { quoted } from '../../packs/contract.ts'
import { STRING } from '../../packs/shared/code.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { codeWithoutForm, linesOn } from '../text/edits.ts'
import { namesOf } from './names.ts'
import { withOldImports, withTexts } from './old-imports.ts'

const LITERAL = String.raw`${STRING}|\d[\d_.]*`
// Also `timedelta(hours=24)` and `_("Not found")`
const VALUE = String.raw`${LITERAL}|[\w.]+\((?:${STRING}|[^()'"]){1,300}\)`
// `const OPEN = 'open'`, `OPEN: Final[str] = "open"`, `Open: 'open',`, but not the type in `order: Order = find()`
const CONSTANT = new RegExp(
  String.raw`(?<![\w$.]|:\s*)([A-Z][\w$]*)['"]?(?:[ \t]*:[ \t]*[\w.[\]]{1,60})?[ \t]*[:=][ \t]*(${VALUE})(?=[ \t]*(?:as const)?[ \t]*(?:[,;})#]|\/\/|$))`,
  'gm',
)

/** A reading that returns the names and values of a file's constants with simple values. */
const constantsIn = (text: string): [name: string, value: string][] =>
  Array.from(text.matchAll(CONSTANT), ([, name = '', value = '']) => [name, value])

// `OPEN`, `constants.OPEN`, `Status.Open`
const NAME = /(?<![\w$.])(?:[\w$]+\.)?[A-Z][\w$]*(?![\w$(.])/g

/** Returns the value of a constant that a file declares or imports. */
function literalOf(run: Run, path: string, constant: string): string | undefined {
  const names = namesOf(run)
  const [first = '', member] = constant.split('.')
  const imported = names.importedBy(path).get(first)
  const { file, fn } = (imported && (names.origin(imported) ?? imported)) ?? {
    file: (member && names.moduleOf(path, first)) || path,
    fn: first,
  }
  const values = run.known(file, constantsIn).flatMap(([name, value]) => (name === (member ?? fn) ? value : []))
  return new Set(values).size === 1 ? values[0] : undefined
}

// `MethodGet`, `MIMEApplicationJSON`, but not `SuperAdmin` for "admin"
const KIND = /^(?:header|kind|level|method|mime|mode|role|state|status|type)?$/

const plain = (text: string): string => text.toLowerCase().replace(/[^a-z\d]/g, '')

/** Returns the string that the name of a library's or another package's constant repeats: `http.MethodGet` and "GET". */
function literalNamed(name: string, others: readonly string[]): string | undefined {
  if (!name.includes('.')) return undefined
  const constant = plain(name.slice(name.indexOf('.')))
  const isRepeated = (value: string) =>
    value.length > 2 && constant.endsWith(value) && KIND.test(constant.slice(0, -value.length))
  return others
    .join('\n')
    .match(new RegExp(STRING, 'g'))
    ?.find((literal) => isRepeated(plain(literal)))
}

/** Returns a function that checks whether lines contain the value of a constant. */
function valuesOn(lines: readonly string[]): (value: string) => boolean {
  const literals = once(() => new Set(lines.join('\n').match(new RegExp(LITERAL, 'g'))?.map(withoutQuotes)))
  const code = once(() => codeWithoutForm(lines))
  return (value) =>
    value.endsWith(')') ? code().includes(codeWithoutForm([value])) : literals().has(withoutQuotes(value))
}

// `OPEN = `, `export const OPEN = `, `Open: `
const DECLARES = String.raw`^\s*(?:export\s+)?(?:(?:const|let|var)\s+)?[\w$'"]+\s*[:=](?!=)`

/**
 * Returns a function that replaces constants on lines by their values, if the lines on the other side of the diff contain
 * these values instead; undefined if there are none.
 */
function inliner(
  lines: readonly string[],
  others: readonly string[],
  literalFor: (name: string) => string | undefined,
): ((line: string) => string) | undefined {
  if (lines.length === 0 || others.length === 0) return undefined
  const [other, isThere] = [others.join('\n'), valuesOn(others)]
  const names = new Set(lines.join('\n').match(NAME))
  const values = new Map(
    [...names].flatMap((name) => {
      const value = other.includes(name) ? undefined : literalFor(name)
      return value && isThere(value) ? [[name, value] as const] : []
    }),
  )
  if (values.size === 0) return undefined
  const form = new RegExp(`${DECLARES}|(?<![\\w$.])(?:${[...values.keys()].map(quoted).join('|')})(?![\\w$(.])`, 'g')
  return (line) => line.replace(form, (name) => values.get(name) ?? name)
}

/** Returns a changed file with values instead of the constants that replace them, or that they replace. */
export const withLiterals = (run: Run, changed: ChangedFile): ChangedFile => inlined(run)(changed)()

// By run and file, because several steps of an analysis compare the code in this form.
const inlined = oncePer((run: Run) =>
  oncePer((changed: ChangedFile) => run.findings.once(() => inlineLiterals(run, changed))),
)

function inlineLiterals(run: Run, changed: ChangedFile): ChangedFile {
  const file = withOldImports(changed)
  const { path, hunks } = file
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const [removed, added] = [linesOn(lines, '-'), linesOn(lines, '+')]
  const declared = once(() => new Map(constantsIn(removed.join('\n'))))
  const inlineNew = inliner(added, removed, (name) => literalOf(run, path, name) ?? literalNamed(name, removed))
  const inlineOld = inliner(removed, added, (name) => declared().get(name))
  if (!inlineNew && !inlineOld) return file
  return withTexts(file, ({ t, text }) => (t === '+' ? inlineNew : inlineOld)?.(text) ?? text)
}

const withoutQuotes = (literal: string): string => literal.replace(/^["']|["']$/g, '')
