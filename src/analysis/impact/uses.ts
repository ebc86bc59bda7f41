import { type FunctionRef, quoted } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { lineCounter } from '../../packs/shared/line-counter.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { bareCode, blank } from '../calls/bare-code.ts'
import { REQUIRED, withoutImports } from '../calls/import-lines.ts'
import { linkedFiles } from '../calls/linked-files.ts'
import type { Gone } from '../calls/name-sources.ts'
import { type MethodRef, namesOf, readNames } from '../calls/names.ts'
import { namesIn } from '../calls/names-in-file.ts'
import type { Run } from '../reading/run.ts'
import { wordsAmong } from '../reading/words.ts'
import { importedNames } from '../text/imported-names.ts'
import { quoteLine } from '../text/lines.ts'
import { calledPlaces } from './called-places.ts'
import { UNNAMED } from './changed-symbols.ts'

/** A place where a file uses a name of another one. */
export interface Use extends MethodRef {
  /** The name that is used there. */
  as: string
  line: number
  /** The members that the code reads: `rates.vat.low`, `const { vat } = rates`. Undefined if it may read all. */
  members?: readonly string[]
  /** The line, as quoted in findings. */
  code: string
}

type Place = Omit<Use, 'code'>

const WORD = /[\w$]+/g
const OWNERS = /(?<![\w$])((?:[\w$]+\s*(?:\([^()]*\)\s*)?[?!]?\.\s*)+)$/
const LONGEST_CHAIN = 300
// `const rates = require('./rates')`
const REQUIRES_WHOLE = /\b(?:const|let|var)\s+([\w$]+)\s*=\s*require\(/g
/** Matches a list of exports from the file itself, which it may have imported. */
export const EXPORTED = /\bexport\s*(?:type\s*)?\{[^{}]*\}(?!\s*from)/g
const PASSED_ON = /\bexport\s*(?:type\s*)?\{[^{}]*\}\s*from\b/g

/** Returns the names before the dots of a word; undefined if there is any other expression. */
function ownersAt(code: string, index: number): string[] | undefined {
  const before = code.slice(Math.max(0, index - LONGEST_CHAIN), index)
  if (!/\.\s*$/.test(before)) return []
  return (
    OWNERS.exec(before)?.[1]
      ?.replace(/\([^()]*\)/g, '')
      .match(WORD) ?? undefined
  )
}

const MEMBER_READ = /^(?:\s*[?!]?\.\s*[\w$]+)+/
const MEMBERS_TAKEN = /\{([^{}.]*)\}\s*=\s*$/

function membersAt(code: string, index: number, { length }: string): string[] | undefined {
  const [read] = MEMBER_READ.exec(code.slice(index + length, index + length + LONGEST_CHAIN)) ?? []
  if (read) return [read.match(WORD)!.join('.')]
  const [, taken] = MEMBERS_TAKEN.exec(code.slice(Math.max(0, index - LONGEST_CHAIN), index)) ?? []
  return taken?.split(',').flatMap((each) => each.match(/[\w$]+/)?.[0] ?? [])
}

/** Whether a word only names a key or an argument: `{ place: 1 }`, `<Order place="…">`, `order(place=1)`. */
function isMember(path: string, code: string, index: number, word: string): boolean {
  const after = code.slice(index + word.length, index + word.length + 2)
  if (/^=[^=>]/.test(after)) return true
  return (
    after.startsWith(':') && !path.endsWith('.py') && !/\bcase\s+$/.test(code.slice(Math.max(0, index - 10), index))
  )
}

const ELEMENT_TEXT = /(?<=>)[^<>{}]+(?=<\/)/g

/** Blanks out the text in `<title>Orders</title>`. */
const withoutElementText = (code: string): string => (code.includes('</') ? code.replace(ELEMENT_TEXT, blank) : code)

/** Finds what a file uses from others. */
export interface Taken {
  /** Returns the files that it refers to, including removed ones. */
  linksOf(path: string): string[]
  /** Returns the places where it uses names that the change touches. */
  usesIn(path: string): Use[]
}

/** `wanted` contains the names that the change touches, including removed ones. */
export function takenFrom(run: Run, wanted: ReadonlySet<string>, gone: Gone): Taken {
  const now = namesOf(run)
  const before = readNames(run, gone)
  const goneWords = new Set([...gone.names.values()].flatMap((names) => Array.from(names, memberName)))
  const isWanted = run.findings.source('wanted', (word) => wanted.has(word))
  const isGone = run.findings.source('gone word', (word) => goneWords.has(word))
  const allGone = run.findings.source('gone', () =>
    JSON.stringify(Array.from(gone.names, ([path, names]) => [path, ...names])),
  )

  /** Returns the wanted imports that have another name in the file, by local name. */
  function aliases(path: string, text: string): Map<string, FunctionRef> {
    const imported = [
      ...now.importedBy(path),
      ...(gone.filesWithGone === run.workingFiles ? [] : before.importedBy(path)),
    ]
    const named = imported.filter(([local, { fn }]) => local !== fn)
    const whole = [
      ...importedNames(text).flatMap(({ local, name }) => (name === undefined || name === 'default' ? local : [])),
      ...Array.from(text.matchAll(REQUIRES_WHOLE), ([, local = '']) => local),
    ]
    const byDefault = whole.flatMap((local): [string, FunctionRef][] => {
      const found = now.meant(path, [local]) ?? unnamed(path, text, local)
      return found ? [[local, found]] : []
    })
    return new Map([...named, ...byDefault].filter(([, { fn }]) => isWanted(fn)))
  }

  function unnamed(path: string, text: string, name: string): FunctionRef | undefined {
    const isNamespace = () => new RegExp(`\\*\\s*as\\s+${quoted(name)}(?![\\w$])`).test(text)
    const file = isWanted(UNNAMED) && !isNamespace() ? now.moduleOf(path, name) : undefined
    return file === undefined ? undefined : { file, fn: UNNAMED }
  }

  /** Passing on a changed name has no effect, but a removed one breaks the list. */
  const withoutNames = (list: string) => list.replace(WORD, (word) => (isGone(word) ? word : blank(word)))

  function byName(path: string, own: readonly string[]): Place[] {
    const text = run.textOf(path)
    const known = aliases(path, text)
    const words = [...new Set([...own, ...known.keys()])]
    if (words.length === 0) return []
    const code = /\brequire\(|\bexport\s*(?:type\s*)?\{/.test(text)
      ? text.replace(REQUIRED, blank).replace(PASSED_ON, blank).replace(EXPORTED, withoutNames)
      : text
    const bare = bareCode(path, withoutImports(code.split('\n')).join('\n'))
    return [...namedIn(path, withoutElementText(bare), words, known), ...passedOn(path, text)]
  }

  function namedIn(
    path: string,
    code: string,
    words: readonly string[],
    known: ReadonlyMap<string, FunctionRef>,
  ): Place[] {
    const wanted = new Set(words)
    const lineOf = lineCounter(code)
    const found = Array.from(code.matchAll(WORD)).filter(([word]) => wanted.has(word))
    return found.flatMap(({ 0: word, index }): Place[] => {
      const owners = ownersAt(code, index)
      if (!owners || (owners.length === 0 && isMember(path, code, index, word))) return []
      // A type: `z.infer<typeof place>`
      if (!isGone(word) && /\btypeof\s+$/.test(code.slice(Math.max(0, index - 20), index))) return []
      const line = lineOf(index)
      const chain = [...owners, word]
      const found =
        now.meant(path, chain, line) ??
        (isGone(word) ? before.meant(path, chain, line) : undefined) ??
        (owners.length === 0 ? known.get(word) : undefined)
      return found ? [{ ...found, as: word, line, members: membersAt(code, index, word) }] : []
    })
  }

  /** Returns the re-exports that break because the change removed the name. */
  function passedOn(path: string, text: string): Place[] {
    return run.known(path, namesIn).given.flatMap(({ name, own, from }): Place[] => {
      if (!from || !isGone(own) || now.origin({ file: path, fn: name })) return []
      const found = before.origin({ file: path, fn: name })
      const line = text.split('\n').findIndex((each) => each.match(WORD)?.includes(own)) + 1
      return found ? [{ ...found, as: own, line }] : []
    })
  }

  const wantedIn = wordsAmong(run, 'changed names', wanted)
  const seeWanted = run.findings.source('wanted in', (path) => wantedIn(path).join())
  const kept = <T>(name: string, path: string, find: () => T) =>
    run.findings.keep(name, () => {
      now.see(path)
      before.see(path)
      if (languageOf(path).index) allGone('')
      return find()
    })
  return {
    linksOf: (path) => kept(`links ${path}`, path, () => linkedFiles(run, path, gone)),
    usesIn(path) {
      return kept(`uses ${path} ${seeWanted(path)}`, path, () => {
        const words = wantedIn(path)
        const lines = run.textOf(path).split('\n')
        const places = languageOf(path).callsIn ? calledPlaces(run, gone, path, words) : byName(path, words)
        return places.map((place): Use => ({ ...place, code: quoteLine(lines[place.line - 1] ?? '') }))
      })
    },
  }
}
