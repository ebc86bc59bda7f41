import type { Story } from '../../../common/records/story.ts'
import type { PendingEdits, WorkItem } from '../../../common/records/work.ts'
import { storyFiles } from '../../core/change/open-story.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing } from '../../kit/pieces/icons.ts'
import { clock, fileName, plural } from '../../kit/pieces/text.ts'

const MINUTE = 60_000

/** How long an updated line or a new map is marked as such. */
export const NEWS_MS = 4000

/** How long the engine waits for further edits. */
const WAIT_SECONDS = { agent: 90, quiet: 60 }

const NAMES_IN_TIP = 5
const LONGEST_ERROR = 60

/** A short status in the strip. */
export interface Status {
  /** An icon for writing or waiting. It rotates while the AI is working. */
  ring?: { tip: string; turns: boolean }
  /** Shown before the text. Hidden on hover to make space for the action. */
  lead?: string
  text: string
  tip?: string
  /** A clock counts from this time, in milliseconds. */
  since?: number
  action?: { label: 'Retry' | 'Write it' | 'Write now'; tip?: string }
}

export interface StoryNow {
  /** Belongs to the open change. */
  story: Story | null
  change: WorkItem
  /** In milliseconds. */
  now: number
}

/** Marks something that the AI is writing, or is going to write. */
export function ringIcon(tip: string, turns = false): Html {
  return html`<span class="airing" role="img" aria-label="${tip}" data-tip="${tip}">${dashedRing(turns)}</span>`
}

/** Returns "just now", "5m ago" or "2h ago", or an empty string without a time. */
export function agoShort(time: number | undefined, now = Date.now()): string {
  if (!time) return ''
  const minutes = Math.round((now - time) / MINUTE)
  if (minutes < 1) return 'just now'
  return minutes < 60 ? `${minutes}m ago` : `${Math.round(minutes / 60)}h ago`
}

/** An AI text in the strip. */
export interface WrittenLine {
  /** The file that it describes. Missing if it is about the whole change. */
  path?: string
  stale?: boolean
  writtenAt?: number
  /** When it was updated while the page was open. */
  renewedAt?: number
}

/** Returns the status of a text that is outdated, or was just updated. */
export function freshnessStatus(about: StoryNow, line: WrittenLine): Status | undefined {
  const { story, now } = about
  const { path, stale, writtenAt, renewedAt = 0 } = line
  if (!stale) return now - renewedAt < NEWS_MS ? { text: 'updated' } : undefined
  if (story?.state === 'working') {
    const ring = { tip: staleTip(writtenAt, now), turns: true }
    return storyWritingStatus(about, path) ?? { ring, text: 'updating' }
  }
  return hasFailed(story) ? storyErrorStatus(story, "Couldn't update") : storyWaitStatus(about)
}

/** Whether the last attempt to write failed and no other is scheduled. Older texts may still be shown. */
export function hasFailed(story: Story | null): story is Story {
  return story?.state === 'error' || (story?.error !== undefined && !story.waiting)
}

export function staleTip(writtenAt: number | undefined, now: number): string {
  return `Written ${agoShort(writtenAt, now) || 'earlier'}, before the latest edits to this file.`
}

/** Returns the progress of a file's line, or of the whole story. Returns undefined if nothing is being written. */
export function storyWritingStatus({ story }: StoryNow, path?: string): Status | undefined {
  if (story?.state !== 'working') return undefined
  if (path === undefined) return summaryProgress(story)
  const pending = storyFiles(story).get(path)?.pending
  if (!pending) return undefined
  if (pending.state === 'writing') {
    return { ring: { tip: "The AI is writing this file's line now", turns: true }, text: 'writing this file' }
  }
  const tip = 'Lines are written a few files at a time'
  return { ring: { tip, turns: true }, text: `queued · ${plural(pending.ahead ?? 0, 'file')} ahead` }
}

function summaryProgress({ files, skipped = 0 }: Story): Status {
  const code = files.filter((file) => file.kind === 'code')
  const total = code.length - skipped
  const done = code.filter((file) => file.change && !file.stale && !file.pending).length
  if (total > 0 && done < total) {
    const tip = 'Each file gets a line, then the change gets its summary'
    return { ring: { tip, turns: true }, text: `writing · ${done}/${plural(total, 'file')}` }
  }
  return { ring: { tip: 'Writing the summary from the file lines', turns: true }, text: 'writing summary' }
}

const WRITE_NOW = { label: 'Write now', tip: 'Write the summaries for this change now' } as const

/** Returns what the next update waits for. */
function storyWaitStatus({ story, change, now }: StoryNow): Status | undefined {
  const agent = change.agents[0]?.name
  if (agent && change.agents.some(({ state }) => state === 'working')) {
    const tip = `Quillo writes summaries after ${agent}'s edits settle, so it doesn't describe half-finished work.`
    return { ring: { tip, turns: false }, text: `waits for ${agent} to pause`, action: WRITE_NOW }
  }
  if (!story?.waiting) return undefined
  const { until, reason } = story.waiting
  const tip =
    reason === 'gap'
      ? 'Quillo updates each change at most every 2 minutes.'
      : `Quillo writes ${WAIT_SECONDS[reason]}s after the last edit in case more edits follow.`
  const lead = reason === 'gap' ? 'next update in ' : 'writes in '
  return { ring: { tip, turns: false }, lead, text: etaText(until, now), action: WRITE_NOW }
}

/** Returns "~35s" or "~2 min". */
function etaText(until: number, now: number): string {
  const seconds = Math.max(0, Math.round((until - now) / 1000))
  return seconds > 60 ? `~${Math.round(seconds / 60)} min` : `~${Math.max(5, Math.round(seconds / 5) * 5)}s`
}

/** Shows the engine's error message if it is short. */
export function storyErrorStatus({ error = '' }: Pick<Story, 'error'>, otherwise: string): Status {
  const tip = error.trim()
  const short = tip.replace(/ at \S+\.$/, '').replace(/\.$/, '')
  const text = tip.length > LONGEST_ERROR ? "Couldn't write" : short
  return { text: text || otherwise, ...(tip && { tip }), action: { label: 'Retry' } }
}

/** The result of the last analysis. It is shown until `until`. */
export interface Landed {
  text: string
  until: number
}

/** Returns the status of edits that aren't on the map yet, or were just added to it. */
export function pendingEditsStatus({ change, now }: StoryNow, landed: Landed | null): Status | undefined {
  const { pending } = change
  if (!pending) return landed && landed.until > now ? { text: landed.text } : undefined
  const agent = change.agents.find(({ state }) => state === 'working')?.name
  const isRunning = pending.state === 'running'
  const edits = `analyzing ${plural(pending.files.length, 'edit')}`
  const tip = pendingTip(pending, change.lastChange, agent)
  return {
    ring: { tip, turns: true },
    text: isRunning ? edits : agent ? `${agent} is editing` : 'edits detected',
    tip,
    ...(isRunning && pending.startedAt && { since: pending.startedAt }),
  }
}

function pendingTip({ files }: PendingEdits, lastChange: number | undefined, agent: string | undefined): string {
  const names = files.slice(0, NAMES_IN_TIP).map(fileName).join(', ')
  const more = files.length - NAMES_IN_TIP
  const shown = lastChange ? ` The map shows the version from ${clock(lastChange)}.` : ''
  return `${agent ? `${agent} edited` : 'Edited'} ${names}${more > 0 ? ` and ${more} more` : ''}.${shown}`
}

/** Returns the status as plain text. */
export function statusWords({ lead = '', text, action }: Status): string {
  return `${lead}${text}${action ? ` · ${action.label}` : ''}`
}
