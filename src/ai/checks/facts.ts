import { basename } from 'node:path/posix'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import { lineText } from '../files/file-kinds.ts'
import { mostIn, stems } from './stems.ts'

/** Something that a summary may not leave out. */
export interface Fact {
  /** The name in the code that it is about. */
  name: string
  /** What happened to it, for the model. */
  text: string
}

const ACCESS =
  /(?:authorized|authenticated)(?=\()|\bisAdmin\b|\bcan[A-Z]\w+|\b\w*(?:IMPERSONAT|[pP]ermission)\w*|\b\w*Role\.[A-Z_]+/g
const MOST_ACCESS = 3

const CONDITION = /^(?:\}\s*)?(?:else\s+)?if\s*\(/
const FLAG = /\b\w*(?:[fF]lag|[eE]nabled|[fF]eature)\w*/g
const CALL = /(?<![\w$])[A-Za-z_$][\w$]{5,}(?=\s*\()/g
const MINOR = /^(?:get|find|describe|read|load|fetch|resolve|is|has|to)[A-Z]|Error$/
const MOST_OF_KIND = 2
// Words and calls of any code, which say nothing of what it does for people.
const NOT_BEHAVIOUR = new Set(
  (
    'if for while switch return function catch typeof await new super import require console push map filter reduce forEach ' +
    'toString includes slice splice join parse stringify resolve reject then finally log query find some every keys values ' +
    'entries assign concat replace trim split from of has get set delete add expect describe'
  ).split(' '),
)
const COMMENT = /^(?:\/\/|\/?\*|#)/

type File = Pick<AnalysisFile, 'path' | 'status' | 'hunks'>

/** The access checks that a change adds or removes, and the behaviour that it removes. */
export function mustMention(files: readonly File[]): Fact[] {
  const code = files.map((file) => ({ file, added: codeLines(file, '+'), removed: codeLines(file, '-') }))
  const stays = new Set<string>()
  for (const { added } of code)
    for (const line of added) for (const word of line.match(/[\w$]+/g) ?? []) stays.add(word)
  return [...accessFacts(code), ...removedFacts(code, stays)]
}

interface Code {
  file: File
  added: readonly string[]
  removed: readonly string[]
}

function accessFacts(code: readonly Code[]): Fact[] {
  const names = new Map<string, Record<'added' | 'removed', Set<string>>>()
  for (const { file, ...sides } of code) {
    for (const side of ['added', 'removed'] as const) {
      for (const name of sides[side].flatMap((line) => line.match(ACCESS) ?? [])) {
        const places = names.get(name) ?? { added: new Set(), removed: new Set() }
        places[side].add(file.path)
        names.set(name, places)
      }
    }
  }
  return [...names]
    .filter(([, { added, removed }]) => added.size === 0 || removed.size === 0)
    .map(([name, { added, removed }]) => ({
      name,
      verb: added.size > 0 ? 'adds' : 'removes',
      paths: [...added, ...removed],
    }))
    .sort((a, b) => b.paths.length - a.paths.length)
    .slice(0, MOST_ACCESS)
    .map(({ name, verb, paths }) => ({ name, text: `Access: ${verb} \`${name}\` (${listed(paths)})` }))
}

function removedFacts(code: readonly Code[], stays: ReadonlySet<string>): Fact[] {
  const names = new Map<string, { isFlag: boolean; paths: Set<string> }>()
  const note = (name: string, path: string, isFlag: boolean) => {
    if (stays.has(name)) return
    const known = names.get(name) ?? { isFlag: false, paths: new Set() }
    known.isFlag ||= isFlag
    known.paths.add(path)
    names.set(name, known)
  }
  for (const { file, removed } of code) {
    if (file.status === 'deleted') continue
    for (const line of removed) {
      if (CONDITION.test(line)) for (const name of line.match(FLAG) ?? []) note(name, file.path, true)
      for (const name of line.match(CALL) ?? []) if (!NOT_BEHAVIOUR.has(name)) note(name, file.path, false)
    }
  }
  const ranked = [...names].sort(
    ([a, { paths: inA }], [b, { paths: inB }]) => inB.size - inA.size || Number(MINOR.test(a)) - Number(MINOR.test(b)),
  )
  const textOf =
    (what: string) =>
    ([name, { paths }]: (typeof ranked)[number]): Fact => ({
      name,
      text: `Removed: ${what} \`${name}\` (${listed([...paths])})`,
    })
  return [
    ...ranked
      .filter(([, { isFlag }]) => isFlag)
      .slice(0, MOST_OF_KIND)
      .map(textOf('the branch on')),
    ...ranked
      .filter(([, { isFlag }]) => !isFlag)
      .slice(0, MOST_OF_KIND)
      .map(textOf('the call to')),
  ]
}

const codeLines = (file: File, sign: '+' | '-') =>
  lineText(file, sign)
    .map((text) => text.trim())
    .filter((text) => text !== '' && !COMMENT.test(text))

const listed = (paths: readonly string[]) => (paths.length === 1 ? basename(paths[0]!) : `${paths.length} files`)

const NAME_FILLER = /^(?:is|has|can|get|enabled|flag|feature|check)$/i

/** Whether a text tells of a fact, by the name itself or by its words: "admins" tells of `Role.ADMIN`. */
export function mentionsFact(text: string, name: string): boolean {
  if (text.toLowerCase().includes(name.toLowerCase())) return true
  const words = name
    .slice(name.lastIndexOf('.') + 1)
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .split(/[ _]/)
    .filter((word) => !NAME_FILLER.test(word))
  return mostIn(stems(words.join(' ')), stems(text))
}
