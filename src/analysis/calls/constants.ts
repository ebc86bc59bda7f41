import { once } from '../../../common/once.ts'
import { quoted } from '../../packs/contract.ts'
import { STRING } from '../../packs/shared/code.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { linesOn } from '../text/edits.ts'
import { namesOf } from './names.ts'

const LITERAL = String.raw`${STRING}|\d[\d_.]*`
// `const OPEN = 'open'`, `OPEN: Final[str] = "open"`, `Open: 'open',`
const CONSTANT = new RegExp(
  String.raw`(?<![\w$.])([A-Z][\w$]*)['"]?(?:[ \t]*:[ \t]*[\w.[\]]{1,60})?[ \t]*[:=][ \t]*(${LITERAL})(?=[ \t]*(?:as const)?[ \t]*(?:[,;})#]|\/\/|$))`,
  'gm',
)

/** A reading that returns the names and values of a file's constants that are strings or numbers. */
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

/** Returns a changed file with the literals that it contained before, where the change replaces them by constants. */
export function withLiterals(run: Run, file: ChangedFile): ChangedFile {
  const { path, content, hunks } = file
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const removed = linesOn(lines, '-').join('\n')
  const literals = once(() => new Set(removed.match(new RegExp(LITERAL, 'g'))?.map(withoutQuotes)))
  const values = new Map<string, string>()
  for (const [name] of linesOn(lines, '+').join('\n').matchAll(NAME)) {
    if (values.has(name) || removed.includes(name) || literals().size === 0) continue
    const value = literalOf(run, path, name) ?? ''
    values.set(name, literals().has(withoutQuotes(value)) ? value : '')
  }
  const replaced = [...values].flatMap(([name, value]) => (value ? quoted(name) : []))
  if (replaced.length === 0) return file
  const names = new RegExp(`(?<![\\w$.])(?:${replaced.join('|')})(?![\\w$(.])`, 'g')
  const text = content.split('\n')
  return {
    ...file,
    hunks: hunks.map((hunk) => ({
      ...hunk,
      lines: hunk.lines.map((line) => {
        if (line.t !== '+' || !line.newNo) return line
        text[line.newNo - 1] = line.text.replace(names, (name) => values.get(name)!)
        return { ...line, text: text[line.newNo - 1]! }
      }),
    })),
    content: text.join('\n'),
  }
}

const withoutQuotes = (literal: string): string => literal.replace(/^["']|["']$/g, '')
