import { basename } from 'node:path/posix'
import { setImmediate as turn } from 'node:timers/promises'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import { lineText } from '../files/file-kinds.ts'
import { mostIn, stems } from './stems.ts'

/** A fact that a summary must mention. */
export interface Fact {
  /** Its name in the code. */
  name: string
  /** Describes the fact to the model. */
  text: string
}

const ACCESS =
  /\b(?:authorized|authenticated)(?=\()|\bisAdmin\b|\bcan[A-Z]\w+|\b\w*(?:IMPERSONAT|[pP]ermission)\w*|\b\w*Role\.[A-Z_]+\b/g
const MOST_ACCESS = 3

const CONDITION = /^(?:\}\s*)?(?:else\s+)?if\s*\(/
const FLAG = /\b\w*(?:[fF]lag|[eE]nabled|[fF]eature)\w*/g
const CALL = /(?<![\w$])[A-Za-z_$][\w$]{5,}(?=\s*\()/g
const MINOR = /^(?:get|find|describe|read|load|fetch|resolve|is|has|to)[A-Z]|Error$/
const MOST_OF_KIND = 2
// Keywords and common calls, which say nothing about the behavior of a program.
const NOT_BEHAVIOR = new Set(
  (
    'if for while switch return function catch typeof await new super import require console push map filter reduce forEach ' +
    'toString includes slice splice join parse stringify resolve reject then finally log query find some every keys values ' +
    'entries assign concat replace trim split from of has get set delete add expect describe'
  ).split(' '),
)
const WORD = /[\w$]+/g
const COMMENT = /^(?:\/\/|\/?\*|#)/

type File = Pick<AnalysisFile, 'path' | 'status' | 'hunks'>

type Side = 'added' | 'removed'
/** Paths of the files with a name, by the kind of line that contains it. */
type Places = Record<Side, Set<string>>

/** Returns the access checks that a change adds or removes, and the behavior that it removes. */
export async function mustMention(files: readonly File[]): Promise<Fact[]> {
  const access = new Map<string, Places>()
  const behavior = new Map<string, Places>()
  const flags = new Set<string>()
  const stays = new Set<string>()
  for (const file of files) {
    await turn()
    const note = (names: Map<string, Places>, side: Side, found: readonly string[] | null) => {
      for (const name of found ?? []) {
        const places = names.get(name) ?? { added: new Set(), removed: new Set() }
        places[side].add(file.path)
        names.set(name, places)
      }
    }
    for (const line of codeLines(file, '+')) {
      note(access, 'added', line.match(ACCESS))
      for (const word of line.match(WORD) ?? []) stays.add(word)
    }
    for (const hunk of file.hunks) {
      const area = { hunks: [hunk] }
      // If the hunk also adds code, the removed calls were probably replaced.
      const isReplaced = codeLines(area, '+').length > 0
      for (const line of codeLines(area, '-')) {
        note(access, 'removed', line.match(ACCESS))
        if (file.status === 'deleted') continue
        const found = CONDITION.test(line) ? (line.match(FLAG) ?? []) : []
        for (const name of found) flags.add(name)
        const calls = isReplaced ? [] : (line.match(CALL) ?? []).filter((name) => !NOT_BEHAVIOR.has(name))
        note(behavior, 'removed', [...found, ...calls])
      }
    }
  }
  for (const name of stays) behavior.delete(name)
  return [...accessFacts(access), ...removedFacts(behavior, flags)]
}

function accessFacts(names: ReadonlyMap<string, Places>): Fact[] {
  return [...names]
    .filter(([, { added, removed }]) => added.size === 0 || removed.size === 0)
    .sort(([, a], [, b]) => b.added.size + b.removed.size - a.added.size - a.removed.size)
    .slice(0, MOST_ACCESS)
    .map(([name, { added, removed }]) => {
      const what = added.size > 0 ? 'adds' : 'removes'
      return { name, text: `Access: ${what} \`${name}\` (${listed([...added, ...removed])})` }
    })
}

function removedFacts(names: ReadonlyMap<string, Places>, flags: ReadonlySet<string>): Fact[] {
  const ranked = [...names].sort(
    ([a, inA], [b, inB]) => inB.removed.size - inA.removed.size || Number(MINOR.test(a)) - Number(MINOR.test(b)),
  )
  const factsOf = (what: string, isFlag: boolean) =>
    ranked
      .filter(([name]) => flags.has(name) === isFlag)
      .slice(0, MOST_OF_KIND)
      .map(([name, { removed }]) => ({ name, text: `Removed: ${what} \`${name}\` (${listed([...removed])})` }))
  return [...factsOf('the branch on', true), ...factsOf('the call to', false)]
}

const codeLines = (file: Pick<File, 'hunks'>, sign: '+' | '-') =>
  lineText(file, sign)
    .map((text) => text.trim())
    .filter((text) => text !== '' && !COMMENT.test(text))

const listed = (paths: readonly string[]) => (paths.length === 1 ? basename(paths[0]!) : `${paths.length} files`)

const NAME_FILLER = /^(?:is|has|can|get|enabled|flag|feature|check)$/i

/** Whether a text mentions a fact, by its name or by the words in it: "admins" matches `Role.ADMIN`. */
export function mentionsFact(text: string, name: string): boolean {
  if (text.toLowerCase().includes(name.toLowerCase())) return true
  const words = name
    .slice(name.lastIndexOf('.') + 1)
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .split(/[ _]/)
    .filter((word) => !NAME_FILLER.test(word))
  return mostIn(stems(words.join(' ')), stems(text))
}
