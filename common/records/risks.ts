import type { RISK_KINDS } from '../risk-kinds.ts'
import type { AiErrorState } from './ai.ts'

export type RiskKind = (typeof RISK_KINDS)[number]

/** A problem that a change may cause. */
export interface Risk {
  /** "must": fix it before merging; "check": worth checking. */
  tier: 'must' | 'check'
  kind: RiskKind
  /** The consequence in a few words. */
  headline: string
  /** One sentence that starts with the trigger. */
  text: string
  /** Where to look if code that the model hasn't seen decides whether the risk is real. */
  verify?: string
  /** The lines that prove the risk; at most 2. */
  cite: RiskCite[]
  file: string
  /** Indexes in the file's list of hunks. Empty if the change has moved on. */
  hunks: number[]
  /** Identifies the risk even if it is reworded or its lines move: 16 hexadecimal digits. */
  key: string
  /**
   * For a "must" from an earlier review. "fixed": a line shows that it is fixed; "unconfirmed": not all of the lines
   * that prove it could be checked again.
   */
  state?: 'fixed' | 'unconfirmed'
  fixedAt?: { file: string; line: number }
  /** Found by the engine without a model. */
  by?: 'quillo'
  /** The index of the walkthrough part that contains it, if the change is split. */
  part?: number
  /** Other places with the same "must". */
  also?: { file: string; hunks: number[] }[]
}

export interface RiskCite {
  file: string
  line: number
  /** The line was removed; `line` is its number before the change. */
  old?: true
}

/** The risks of a change, or of one part of it. */
export interface RiskSet {
  /** Every "must" comes first. */
  risks: Risk[]
  model: string
  /** When the latest risk was written, in milliseconds; 0 if there was nothing to check. */
  at: number
  /** An answer that could turn a risk into a "must" is missing. The engine will ask for it again. */
  unsettled?: true
}

/** The numbers of open risks: those neither marked by the user nor fixed. */
export interface RiskCounts {
  must: number
  check: number
  /** The kind of the first "must". */
  mustKind?: RiskKind
  /** An open comment asks an agent to fix a "must". */
  fixing?: true
}

/** The user's verdict on a risk: checked, or not a problem. */
export type RiskMark = 'checked' | 'wrong'

/** By risk key. */
export type RiskMarks = Record<string, RiskMark>

/** The body of `/api/risk-mark`; null removes the mark. */
export interface RiskMarkRequest {
  key: string
  mark: RiskMark | null
}

/**
 * The reply of `/api/risks` while AI is on. `stale`: the risks are from an earlier version. `change` is the change
 * name, which tells successive changes in the worktree apart.
 */
export type RisksReply = { change?: string } & (
  | { state: 'ready'; risks: RiskSet; marks: RiskMarks; stale?: true }
  | { state: 'working' | 'none' }
  | AiErrorState
)

/** The reply of `/api/walk-risks` while AI is on: the risks of one walkthrough. */
export type WalkRisksReply = { state: 'ready'; risks: RiskSet } | { state: 'working' | 'none' } | AiErrorState
