import { asList, asObject, asObjects, type JsonObject, trimmed } from '../../../common/json-values.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import type { RiskCite, RiskKind } from '../../../common/records/risks.ts'
import { RISK_KINDS } from '../../../common/risk-kinds.ts'
import { hash } from '../cache/cache-keys.ts'
import { withoutInvented } from '../checks/grounding.ts'
import { notShipped } from '../files/shipped.ts'
import type { HunksOf } from '../prompts/patches.ts'
import { type Area, areaNumber, citeKey, citeOf, type LinesSent } from '../prompts/sent.ts'
import { type FoundCite, type FoundRisk, SERIOUS } from './risk-types.ts'

/** Maximum lengths, in characters. */
const MOST = { headline: 60, text: 240, verify: 120 } as const
const HEADLINE_OF_TEXT = 50
const MOST_CITES = 2
// Corrections to try. If a line number is off by more than two, it means another line.
const NEARBY = [0, -1, 1, -2, 2]
// Shorter code, such as a closing brace, occurs in many places.
const TELLING_CODE = 12

const CITE = /^(.+?):(\()?(\d+)\)?(?:-\d+)?$/

/** Contents of the first request. */
interface Shown {
  text: string
  sent: LinesSent
  /** The hunks, by the number in their mark. */
  areas: readonly Area[]
  hunks: HunksOf
}

/** Reads up to `most` risks from a model's answer. Skips those that refer to no code that the model was shown. */
export function shapeRisks(answer: unknown, { text: shown, sent, areas, hunks }: Shown, most: number): FoundRisk[] {
  const risks: FoundRisk[] = []
  for (const entry of asObjects(asObject(answer).risks)) {
    const text = textIn(entry, 'text', shown)
    const marks = Array.isArray(entry.areas) ? entry.areas : [entry.areas]
    let cite = readCites(entry.cite, sent)
    const named = marks.flatMap((mark) => areas[areaNumber(mark) ?? -1] ?? [])
    const own = named.length > 0 ? named : cite.flatMap((each) => areaWith(hunks, each) ?? [])
    const file = own[0]?.file
    if (!text || !file || notShipped(file)) continue

    const kind = isKind(entry.kind) ? entry.kind : 'behavior'
    let tier: FoundRisk['tier'] = entry.tier === 'must' ? 'must' : 'check'
    if (cite.length === 0) {
      if (!SERIOUS.has(kind)) continue
      cite = firstChange(file, hunks.get(file)?.[own[0]!.hunk])
      tier = 'check'
    }
    const [first] = cite
    const key = riskKey({ file, kind, code: first && sent.get(citeKey(first)), text, line: first?.line })
    if (risks.some((earlier) => earlier.key === key || earlier.text === text)) continue
    const verify = textIn(entry, 'verify', shown) || withoutInvented(clip(entry.unless, MOST.verify), shown)
    risks.push({
      tier,
      kind,
      headline: textIn(entry, 'headline', shown) || clip(text.replaceAll('`', ''), HEADLINE_OF_TEXT),
      text,
      ...(verify && { verify }),
      cite,
      file,
      hunks: [...new Set(own.flatMap((area) => (area.file === file ? area.hunk : [])))],
      key,
    })
    if (risks.length === most) break
  }
  return risks
}

/** Returns '' if the text is missing. Removes the backticks around names that the model wasn't shown. */
export const textIn = (entry: JsonObject, name: keyof typeof MOST, shown: string): string =>
  withoutInvented(clip(entry[name], MOST[name]), shown)

/** Returns a text on one line, cut after a word, or '' for other values. */
export function clip(value: unknown, length: number): string {
  const text = trimmed(value).replace(/\s+/g, ' ')
  return text.length <= length ? text : `${text.slice(0, length - 1).replace(/ [^ ]*$/, '')}…`
}

/** Returns up to two cited lines that the model was shown. Corrects line numbers that are off by one or two. */
export function readCites(value: unknown, sent: LinesSent): FoundCite[] {
  const cites = new Map<string, FoundCite>()
  for (const each of typeof value === 'string' ? [value] : asList(value)) {
    const [, file, removed, digits] = CITE.exec(String(each).trim().replace(/^`|`$/g, '')) ?? []
    if (!file) continue
    const said: RiskCite = { file, line: Number(digits), ...(removed && { old: true }) }
    const hit = NEARBY.map((by) => ({ ...said, line: said.line + by })).find((near) => sent.has(citeKey(near)))
    if (!hit || cites.has(citeKey(hit))) continue
    cites.set(citeKey(hit), { ...hit, ...(hit.line !== said.line && { snapped: true }) })
    if (cites.size === MOST_CITES) break
  }
  return [...cites.values()]
}

/** Identifies a risk by the code that proves it, so that the user's verdict survives a new wording or moved lines. */
export function riskKey(risk: { file: string; kind: RiskKind; code?: string; text: string; line?: number }): string {
  const { file, kind, code, text, line } = risk
  const place = code && code.length < TELLING_CODE && line ? `|${line}` : ''
  return hash(`${file}|${kind}|${code || text}${place}`).slice(0, 16)
}

export const isKind = (value: unknown): value is RiskKind => RISK_KINDS.some((kind) => kind === value)

export function diffLine(hunks: HunksOf, cite: RiskCite): { hunk: number; line: DiffLine } | undefined {
  for (const [hunk, { lines }] of (hunks.get(cite.file) ?? []).entries()) {
    const line = lines.find(({ t, oldNo, newNo }) => (cite.old ? t === '-' && oldNo : t !== '-' && newNo) === cite.line)
    if (line) return { hunk, line }
  }
  return undefined
}

function areaWith(hunks: HunksOf, cite: RiskCite): Area | undefined {
  const found = diffLine(hunks, cite)
  return found && { file: cite.file, hunk: found.hunk }
}

function firstChange(file: string, hunk: DiffHunk | undefined): FoundCite[] {
  const line = hunk?.lines.find(({ t }) => t !== ' ')
  return line ? [{ ...citeOf(file, line), snapped: true }] : []
}
