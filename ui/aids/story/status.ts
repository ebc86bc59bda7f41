import type { Story } from '../../../common/records/story.ts'
import type { PendingEdits, WorkItem } from '../../../common/records/work.ts'
import { storyFiles } from '../../core/change/open-story.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing } from '../../kit/pieces/icons.ts'
import { clock, fileName, plural } from '../../kit/pieces/text.ts'

const MINUTE = 60_000

/** How long a line that was rewritten, or a map that is new, says so. */
export const NEWS_MS = 4000

/** How long the engine waits for more edits, in seconds. */
const WAIT_SECONDS = { agent: 90, quiet: 60 }

const NAMES_IN_TIP = 5
const LONGEST_ERROR = 60

/** What is going on with a text, in a few words. */
export interface Status {
  /** The AI is writing or waiting; it turns while something goes on. */
  ring?: { tip: string; turns: boolean }
  /** Makes room for the action while the person is at the strip. */
  lead?: string
  text: string
  tip?: string
  /** A clock counts from then, in milliseconds. */
  since?: number
  action?: { label: 'Retry' | 'Write it' | 'Write now'; tip?: string }
}

/** What the statuses are about. */
export interface StoryNow {
  /** The open change's. */
  story: Story | null
  change: WorkItem
  /** In milliseconds. */
  now: number
}

/** Stands beside what the AI is writing, or waits to write. */
export function ringIcon(tip: string, turns = false): Html {
  return html`<span class="airing" role="img" aria-label="${tip}" data-tip="${tip}">${dashedRing(turns)}</span>`
}

/** "just now", "5m ago" or "2h ago"; empty without a time. */
export function agoShort(time: number | undefined, now = Date.now()): string {
  if (!time) return ''
  const minutes = Math.round((now - time) / MINUTE)
  if (minutes < 1) return 'just now'
  return minutes < 60 ? `${minutes}m ago` : `${Math.round(minutes / 60)}h ago`
}

/** A line of the strip that was written for some version of what it describes. */
export interface WrittenLine {
  /** The file that it describes; without one it is about the change. */
  path?: string
  stale?: boolean
  writtenAt?: number
  /** When it was brought up to date before the person's eyes. */
  renewedAt?: number
}

/** How up to date a line is. */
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

/** The last write failed, and none is about to begin. Texts that can still be read are there all the same. */
export function hasFailed(story: Story | null): story is Story {
  return story?.state === 'error' || (story?.error !== undefined && !story.waiting)
}

/** Says when an outdated line was written. */
export function staleTip(writtenAt: number | undefined, now: number): string {
  return `Written ${agoShort(writtenAt, now) || 'earlier'}, before the latest edits to this file.`
}

/** What is being written of a file's line, or of the change's story; nothing while nobody writes. */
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

/** What the next write waits for. */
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

/** "~35s" or "~2 min" */
function etaText(until: number, now: number): string {
  const seconds = Math.max(0, Math.round((until - now) / 1000))
  return seconds > 60 ? `~${Math.round(seconds / 60)} min` : `~${Math.max(5, Math.round(seconds / 5) * 5)}s`
}

/** A failed write, in the engine's words where they are short. */
export function storyErrorStatus({ error = '' }: Pick<Story, 'error'>, otherwise: string): Status {
  const tip = error.trim()
  const short = tip.replace(/ at \S+\.$/, '').replace(/\.$/, '')
  const text = tip.length > LONGEST_ERROR ? "Couldn't write" : short
  return { text: text || otherwise, ...(tip && { tip }), action: { label: 'Retry' } }
}

/** What the last analysis brought, for as long as it is news. */
export interface Landed {
  text: string
  until: number
}

/** Edits that the map doesn't show yet, or that it shows since a moment ago. */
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

/** The status as people read it. */
export function statusWords({ lead = '', text, action }: Status): string {
  return `${lead}${text}${action ? ` · ${action.label}` : ''}`
}
