import type { RISK_KINDS } from '../risk-kinds.ts'
import type { AiErrorState } from './ai.ts'

export type RiskKind = (typeof RISK_KINDS)[number]

/** One problem that a change may ship. */
export interface Risk {
  /** To know before merging, or worth checking. */
  tier: 'must' | 'check'
  kind: RiskKind
  /** The outcome in a few words. */
  headline: string
  /** One sentence that begins with what sets it off. */
  text: string
  /** Where to look when code that was not shown decides it. */
  verify?: string
  /** The lines that prove it; at most 2. */
  cite: RiskCite[]
  file: string
  /** Positions in the file's list of hunks; none when the change has moved on. */
  hunks: number[]
  /** Names the risk everywhere, through rewording and moved lines: 16 hexadecimal digits. */
  key: string
  /** Of a "must" found earlier: a line now shows it fixed, or the lines that proved it were not all seen again. */
  state?: 'fixed' | 'unconfirmed'
  /** The line that shows it fixed. */
  fixedAt?: { file: string; line: number }
  /** Found by the engine itself, without a model. */
  by?: 'quillo'
  /** Position of the walk plan's part it was found in, when the change is split. */
  part?: number
  /** Further places of the same "must". */
  also?: { file: string; hunks: number[] }[]
}

export interface RiskCite {
  file: string
  line: number
  /** A removed line, by its number before the change. */
  old?: true
}

/** The risks of a change, or of one part of it. */
export interface RiskSet {
  /** Every "must" first. */
  risks: Risk[]
  model: string
  /** When the latest of them was written, in milliseconds; 0 when nothing had to be looked at. */
  at: number
  /** An answer was missing that may make one a "must". It is asked for again. */
  unsettled?: true
}

/** A change's open risks in numbers: neither marked by the reviewer nor fixed. */
export interface RiskCounts {
  must: number
  check: number
  /** The kind of the first "must". */
  mustKind?: RiskKind
  /** An open comment asks an agent to fix one of the "must" risks. */
  fixing?: true
}

/** What the reviewer says of a risk: looked at, or not a problem. */
export type RiskMark = 'checked' | 'wrong'

/** A change's marks by risk key. */
export type RiskMarks = Record<string, RiskMark>

/** Sent to `/api/risk-mark`; null takes the mark away. */
export interface RiskMarkRequest {
  key: string
  mark: RiskMark | null
}

/**
 * The answer of `/api/risks` while AI is on; `stale` when the risks are those of an earlier version. `change` names the change:
 * its folder may have another one the next time.
 */
export type RisksReply = { change?: string } & (
  | { state: 'ready'; risks: RiskSet; marks: RiskMarks; stale?: true }
  | { state: 'working' | 'none' }
  | AiErrorState
)

/** The answer of `/api/walk-risks`, the risks of one walkthrough, while AI is on. */
export type WalkRisksReply = { state: 'ready'; risks: RiskSet } | { state: 'working' | 'none' } | AiErrorState
