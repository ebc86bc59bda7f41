import type { WorkItem } from '../../../common/records/work.ts'
import { askingAgent, defaultAgent, workingAgent } from '../../core/change/changes.ts'
import { exportedPage } from '../../core/state/state.ts'
import { daysAgo, minutesAgo, plural } from '../../kit/pieces/text.ts'
import { ANALYSIS_STEPS, riskKindLabels } from '../../kit/pieces/vocabulary.ts'
import { reviewAsked } from '../open/waiting.ts'

export interface ChangeStatus {
  dot: 'need' | 'work' | 'bad' | 'load' | 'done' | 'idle'
  text: string
  /** Shown after the text, in another color. */
  extra?: string
}

interface StatusFacts {
  reviewAsked: boolean
  /** False for an exported page, where relative times are meaningless. */
  live: boolean
  now?: number
}

const DAY = 24 * 60 * 60_000

export function listStatus(change: WorkItem): ChangeStatus {
  return changeStatus(change, { reviewAsked: reviewAsked(change), live: !exportedPage })
}

/**
 * Returns the status of a change in a few words. An agent that waits for the user comes first, then risks that must be
 * fixed.
 */
export function changeStatus(change: WorkItem, facts: StatusFacts): ChangeStatus {
  const { must = 0, mustKind = 'breaks', fixing, check = 0 } = change.risks ?? {}
  const asked = askedStatus(change)
  if (asked) return must ? { ...asked, extra: ` · ${must} to fix` } : asked
  const agent = workingAgent(change)
  if (must && fixing && agent) return { dot: 'work', text: `${agent.name} is fixing · before you merge` }
  if (must) return { dot: 'bad', text: `Before you merge · ${riskKindLabels[mustKind]}` }
  const status = workStatus(change, facts)
  const isAtRest = status.dot === 'idle' || status.dot === 'done'
  return check && isAtRest ? { ...status, extra: ` · ${check} to check` } : status
}

/** Returns the number of changed files or, before the first analysis, of uncommitted ones. */
export const changedFiles = ({ summary, changed }: WorkItem) => summary?.filesChanged ?? changed

function askedStatus(change: WorkItem): ChangeStatus | undefined {
  const { openAsks } = change
  const what = openAsks ? plural(openAsks, 'question') : askingAgent(change) && 'in the terminal'
  return what ? { dot: 'need', text: `Waiting for you · ${what}` } : undefined
}

/** Returns the first status that applies. */
function workStatus(change: WorkItem, { reviewAsked, live, now = Date.now() }: StatusFacts): ChangeStatus {
  const { newAnswers, pr, summary, progress, review } = change
  const idle = (text: string): ChangeStatus => ({ dot: 'idle', text })
  const working = workingAgent(change)
  if (working) return { dot: 'work', text: `${working.name} is working` }
  if (newAnswers) {
    return { dot: 'need', text: `Waiting for you · ${newAnswers === 1 ? '1 reply' : `${newAnswers} replies`}` }
  }
  if (!summary && change.analysisError) return { dot: 'bad', text: 'Analysis failed' }
  if (!summary) {
    const step = progress && ` · ${progress.step + 1} of ${ANALYSIS_STEPS.length}`
    return { dot: 'load', text: `Analyzing${step ?? '…'}` }
  }
  if (pr && pr.state !== 'OPEN') {
    const when = live && daysAgo(change.lastChange, now)
    return { dot: 'done', text: (pr.state === 'MERGED' ? 'Merged' : 'Closed') + (when ? ` ${when}` : '') }
  }
  if (reviewAsked) return { dot: 'need', text: 'Waiting for you · review' }
  if (review) return idle(`Reviewed · ${review.label}`)
  const last = defaultAgent(change)
  if (last) return idle(`${last.name} finished${live ? ` · ${minutesAgo(last.lastSeen, now)}` : ''}`)
  if (!changedFiles(change) && !pr) return idle('No changes yet')
  if (pr?.draft) return idle('Draft')
  const edited = change.touchedAt || change.lastChange
  if (!live || !edited) return idle(`${plural(changedFiles(change), 'file')} changed`)
  return idle(`Edited ${now - edited < DAY ? minutesAgo(edited, now) : daysAgo(edited, now)}`)
}
