import { oncePer } from '../../../common/once.ts'
import { quoted } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { bareCode } from '../calls/bare-code.ts'
import { classAround, classesOf } from '../calls/classes.ts'
import { type Body, startWithDecorators } from '../text/bodies.ts'

/** A changed function, method, value or class of a file. */
export interface Cause {
  name: string
  /** The class of a method. */
  type?: string | undefined
  /** Set on classes. Their code depends on the methods that they inherit, but other code only on those that it calls. */
  isClass?: boolean
  /** The members that changed, if only these did. */
  members?: readonly string[] | undefined
}

/** A declaration, or a statement like `app.use(place)`, which changes what `app` stands for. */
interface Piece extends Cause {
  /** The names that the code uses, with the members that it reads. Without one, it may read all. */
  words: ReadonlyMap<string, ReadonlySet<string | undefined>>
  /** The names for the object of a method. */
  own: readonly string[]
  /** The methods that the code calls on its parameters, with their types: `Order.text`. */
  called: readonly string[]
}

// `place`, `rates.vat`, `rates().vat`, but not the key in `{ place: 1 }`
const WORD = /(?<![\w$]|(?<!\.\.)\.)([A-Za-z_$][\w$]*)(?:(?=(?:\([^()]{0,200}\))?\s*[?!]?\.\s*([\w$]+))|(\s*:(?!:))?)/g
const DECLARED = /\b(?:const|let|var)\s+([\w$]+)|([\w$]+)\s*:=|^[ \t]+([\w$]+)\s*=(?!=)/gm
const PARAMETERS = /^[^\n(]*(?:\([^()\n]*\)\s*\w+)?\(([^()\n]*)/
// `order: Order`, `order *Order`
const TYPED = /([\w$]+)\s*(?::\s*|\s\*?)([A-Za-z_$][\w$]*)\s*(?=[,=]|$)/g
const RECEIVER = /^func\s*\(\s*(\w+)\s/
const STATEMENT = /^@?([A-Za-z_$][\w$]*)\s*\.(?!\s*(?:displayName|propTypes)\b)/
const EXPORT = /^(?:export\s+default|module\.exports\s*=)\s+(?!\{|(?:async\s+)?(?:function|class)\b)/
/** The listed names are exported by themselves. */
const LISTS = /^(?:export\s+default|export\s*=|module\.exports\s*=)\s*\{/
const OWN = ['this', 'self', 'cls']

function wordsIn(path: string, code: string): Piece['words'] {
  const words = new Map<string, Set<string | undefined>>()
  for (const [, word = '', member, isKey] of code.matchAll(WORD))
    if (member || !isKey || path.endsWith('.py')) words.set(word, (words.get(word) ?? new Set()).add(member))
  const parameters = PARAMETERS.exec(code)?.[1]?.match(/[\w$]+(?=\s*(?:[?:=,]|$|\s\w))/g) ?? []
  const declared = Array.from(code.matchAll(DECLARED), (match) => match.slice(1).find(Boolean) ?? '')
  for (const name of [...parameters, ...declared]) if (!OWN.includes(name)) words.delete(name)
  return words
}

function calledOnParameters(code: string): string[] {
  const parameters = PARAMETERS.exec(code)?.[1] ?? ''
  return Array.from(parameters.matchAll(TYPED)).flatMap(([, name = '', type]) =>
    Array.from(
      code.matchAll(new RegExp(`(?<![\\w$.])${quoted(name)}\\??\\.([\\w$]+)`, 'g')),
      ([, member]) => `${type}.${member}`,
    ),
  )
}

function piecesOf(path: string, text: string, functions: readonly Body[], others: readonly Body[]): Piece[] {
  const [written, lines] = [text, bareCode(path, text)].map((each) => each.split('\n')) as [string[], string[]]
  const classes = classesOf(written)
  const taken = new Uint8Array(lines.length + 2)
  const take = (bodies: readonly Body[]) => {
    for (const { line, end } of bodies) taken.fill(1, startWithDecorators(written, line), end)
  }
  /** Returns the code of these lines that isn't part of another piece. */
  const codeAt = (start: number, end: number) =>
    lines
      .slice(start - 1, end - 1)
      .filter((_, at) => !taken[start + at])
      .join('\n')
  const isOuter = ({ line }: Body) => /^\S/.test(written[line - 1] ?? '')
  const piece = (cause: Cause, code: string): Piece => ({
    ...cause,
    words: wordsIn(path, code),
    own: [...OWN, RECEIVER.exec(code)?.[1] ?? [], cause.type ?? []].flat(),
    called: calledOnParameters(code),
  })

  // Other files get imported objects, such as a logger, from elsewhere.
  const declared = new Set([...functions, ...others].map(({ name }) => name))
  const extended = (line: string): string | undefined => {
    const name = STATEMENT.exec(line)?.[1]
    return name !== undefined && declared.has(name) ? name : undefined
  }

  const found = functions.flatMap((body): Piece[] => {
    const type = /^(.+)\./.exec(body.name)?.[1] ?? classAround(classes, body.line)
    if (!type && !isOuter(body)) return []
    const [start, name] = [startWithDecorators(written, body.line), memberName(body.name)]
    // `@app.get('/orders')` adds the function to `app`.
    const registries = type ? [] : lines.slice(start - 1, body.line - 1).flatMap((each) => extended(each) ?? [])
    return [
      piece({ name, type }, codeAt(body.line, body.end)),
      // Code that calls `app.log()` doesn't depend on the registered functions.
      ...registries.map((registry) => piece({ name: registry, members: [] }, name)),
    ]
  })
  take(functions)
  for (const body of others.filter((each) => isOuter(each) && !LISTS.test(written[each.line - 1]!))) {
    const isClass = classes.some(({ line }) => line === body.line)
    found.push(piece({ name: body.name, isClass }, codeAt(startWithDecorators(written, body.line), body.end)))
  }
  take(others)
  // In `export default connect(place)(Order)`, this is `place`.
  const given = languageOf(path)
    .given?.(text)
    .find((each) => each.name === 'default')?.own
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    const name = taken[at + 1] ? undefined : EXPORT.test(line) ? given : extended(line)
    if (!name) continue
    let end = at + 1
    while (end < lines.length && !/^[\w$@]/.test(lines[end]!)) end++
    found.push(piece({ name }, codeAt(at + 1, end + 1)))
  }
  return found
}

/** Returns what the statement at each line extends. */
const extendedIn = oncePer((lines: readonly string[]) => {
  let extended: Cause | undefined
  return lines.map((line) => {
    if (!/^[\w$@]/.test(line)) return extended
    const name = STATEMENT.exec(line)?.[1]
    extended = name === undefined ? undefined : { name, ...(line.startsWith('@') && { members: [] }) }
    return extended
  })
})

export const extendedAt = (lines: readonly string[], line: number): Cause | undefined => extendedIn(lines)[line - 1]

const keyOf = ({ name, type, isClass }: Cause) => (isClass ? `class ${name}` : type ? `${type}.${name}` : name)

/** Returns what else changes its behavior in a file, because it uses something that changed. */
export function dependentsOf(
  causes: readonly Cause[],
  ...file: [path: string, text: string, functions: readonly Body[], others: readonly Body[]]
): Cause[] {
  const [, text] = file
  // Most files only declare what changed. A decorator uses the function below it without its name.
  const isUsed = ({ name, type }: Cause) => type || text.indexOf(name) !== text.lastIndexOf(name)
  if (!/^@/m.test(text) && !causes.some(isUsed)) return []
  const pieces = piecesOf(...file)
  const changed = new Map(causes.map((each) => [keyOf(each), each]))
  const added = new Map<string, Cause>()
  const add = ({ name, type, isClass, members }: Cause) => {
    const cause = { name, type, isClass, members }
    for (const each of type ? [cause, { name: type, isClass: true }] : [cause])
      if (!changed.has(keyOf(each)) || changed.get(keyOf(each))!.members) {
        changed.set(keyOf(each), each)
        added.set(keyOf(each), each)
      }
  }
  const isChanged = (word: string, read: ReadonlySet<string | undefined>): boolean => {
    const cause = changed.get(word)
    return (
      !!cause && (!cause.members || read.has(undefined) || cause.members.some((each) => read.has(each.split('.')[0])))
    )
  }
  const depends = ({ name, type, isClass, words, own, called }: Piece) =>
    called.some((each) => changed.has(each)) ||
    [...words].some(([word, read]) => {
      if (word === name) return false
      if (isChanged(word, read) || (isClass && changed.has(`class ${word}`))) return true
      return !!type && own.includes(word) && [...read].some((each) => changed.has(`${type}.${each}`))
    })
  for (const { type } of causes) if (type) add({ name: type, isClass: true })
  // Each round finds at least one more.
  for (let size = -1; size < added.size; ) {
    size = added.size
    for (const piece of pieces) if (!changed.has(keyOf(piece)) && depends(piece)) add(piece)
  }
  return [...added.values()]
}
