import { once } from '../../../../common/once.ts'
import type { Risk } from '../../../../common/records/risks.ts'
import type { FoundLine } from '../../../analysis/reading/search.ts'
import { memberName } from '../../../packs/shared/member-name.ts'
import { isCode } from '../../files/comment-styles.ts'
import type { LinesSent } from '../../prompts/sent.ts'
import type { CodeSearch, Lines, Span } from './code-search.ts'
import { clamped, type Excerpt, showExcerpt, withoutShown } from './excerpts.ts'

interface Evidence {
  text: string
  sent: LinesSent
}

type Report = Pick<Risk, 'text' | 'verify' | 'cite'>

const PER_REPORT = 6000
const TOTAL = 32_000

const MOST_CITES = 2
const WHOLE_FUNCTION = 60
const AROUND_CITE = 20
const MOST_CALLS = 2
const MOST_LOOKED_AT = 40
const AROUND_CALL = 8
const MOST_NAMES = 4
const MOST_PATHS = 2
const FIRST_LINES = 40

const NAME = /`([A-Za-z_$][\w$.]*)\(?\)?`/g
const PATH = /(?<=^|[\s`(])(?:[^\s`()/]+\/)+[^\s`()/]+\.[A-Za-z]{1,5}(?!\w)/g

/**
 * Collects the code that shows whether reports are real: the cited functions, calls of them, and code that the reports
 * name. Lines in the `diffs` are left out.
 */
export async function evidenceFor(
  code: CodeSearch,
  reports: readonly Report[],
  { per = PER_REPORT, total = TOTAL, diffs = new Map() }: { per?: number; total?: number; diffs?: LinesSent } = {},
): Promise<Evidence> {
  const found = await Promise.all(reports.map((report) => excerptsFor(code, report)))
  const texts: string[] = []
  const evidence: Evidence = { text: '', sent: new Map() }
  const shown = new Set<string>()
  let left = total
  for (const [at, excerpts] of found.entries()) {
    let room = per
    for (const excerpt of excerpts) {
      const lines = code.linesOf(excerpt.file)
      const whole = clamped({ ...excerpt, label: `for report ${at + 1}: ${excerpt.label}` }, lines)
      const place = whole && `${whole.file}:${whole.from}-${whole.to}`
      const piece = whole && withoutShown(whole, lines, diffs)
      if (!piece || !place || shown.has(place)) continue
      const block = showExcerpt(`[E${texts.length + 1}]`, piece, lines, Math.min(room, left))
      if (!block) continue
      shown.add(place)
      texts.push(block.text)
      for (const [cite, text] of block.sent) evidence.sent.set(cite, text)
      room -= block.length
      left -= block.length
    }
  }
  return { ...evidence, text: texts.join('\n\n') }
}

/** Returns the excerpts for one report, most important first. */
async function excerptsFor(code: CodeSearch, { text, verify = '', cite }: Report): Promise<Excerpt[]> {
  const cites = cite.filter(({ old }) => !old)
  const words = `${text} ${verify}`
  const names = [...words.matchAll(NAME)].map(([, name]) => name!)
  const paths = words.match(PATH) ?? []
  const isCited = (file: string, within?: Span) =>
    cites.some((each) => each.file === file && (!within || (within.from <= each.line && each.line <= within.to)))

  const aroundCite = async ({ file, line }: { file: string; line: number }): Promise<Excerpt[]> => {
    const span = code.around(file, line)
    const isShort = span && span.to - span.from <= WHOLE_FUNCTION
    const lines = isShort ? { file, from: span.from, to: span.to } : code.near(file, line, AROUND_CITE)
    const calls = span ? await callsOf(code, { file, ...span }) : []
    return [
      { label: `the code around ${file}:${line}`, ...lines },
      ...calls.map((call) => ({
        label: `calls \`${memberName(span!.name)}\``,
        ...code.near(call.path, call.line, AROUND_CALL),
      })),
    ]
  }
  const named = async (name: string): Promise<Excerpt[]> => {
    const short = memberName(name)
    const definition = await code.definitionMeant(name, cites[0])
    if (definition) {
      const { file, from, to } = definition
      const lines = { file, from, to: Math.min(to, from + FIRST_LINES - 1) }
      return isCited(file, definition) ? [] : [{ label: `where \`${short}\` is defined`, ...lines }]
    }
    const [file] = await code.filesNamed(name, 1)
    return file && !isCited(file) ? [{ label: `the file named for \`${short}\``, ...startOf(file) }] : []
  }
  const atPath = async (path: string): Promise<Excerpt[]> => {
    const file = await code.fileAt(path)
    return file && !cite.some((each) => each.file === file)
      ? [{ label: `${path}, which it names`, ...startOf(file) }]
      : []
  }
  const found = await Promise.all([
    ...cites.slice(0, MOST_CITES).map(aroundCite),
    ...first(names, MOST_NAMES).map(named),
    ...first(paths, MOST_PATHS).map(atPath),
  ])
  return found.flat()
}

/** Returns calls of exactly this function. Those of another one with the same name would lead to wrong conclusions. */
async function callsOf(code: CodeSearch, { file, name }: Span & Lines): Promise<FoundLine[]> {
  const calls: FoundLine[] = []
  const isOnlyOne = once(async () => (await code.definitionMeant(name, undefined)) !== undefined)
  for (const call of await code.callsOf(name, new Set([file]), MOST_LOOKED_AT)) {
    if (!isCode(call.path, call.text)) continue
    const called = await code.calledBy(call.path, call.text, call.line)
    const alike = called.filter((each) => memberName(each.name) === memberName(name))
    const isMeant = alike.some((each) => each.file === file && each.name === name)
    if (isMeant || (alike.length === 0 && (await isOnlyOne()))) calls.push(call)
    if (calls.length === MOST_CALLS) break
  }
  return calls
}

const first = (texts: readonly string[], most: number) => [...new Set(texts)].slice(0, most)

const startOf = (file: string): Lines => ({ file, from: 1, to: FIRST_LINES })
