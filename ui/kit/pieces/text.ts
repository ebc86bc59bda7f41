const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** Formats a number with separators: 12,345. */
export function grouped(count: number): string {
  // Skip the slow formatter for small numbers, of which a large map has thousands.
  return count < 1000 ? String(count) : count.toLocaleString('en-US')
}

/** Returns the count with its noun: "1 file", "3 files". */
export function plural(count: number, word: string): string {
  return `${grouped(count)} ${word}${count === 1 ? '' : 's'}`
}

export interface LineCounts {
  added?: number
  removed?: number
}

/** Returns the numbers of added and removed lines without zeros: "+12 −3", "+12". Empty if both are 0. */
export function lineCounts({ added = 0, removed = 0 }: LineCounts): string {
  return [added > 0 && `+${grouped(added)}`, removed > 0 && `−${grouped(removed)}`].filter(Boolean).join(' ')
}

/** Returns "line 3" or "lines 3–5". */
export function linesLabel(from: number, to: number): string {
  return from === to ? `line ${from}` : `lines ${from}–${to}`
}

/** Sorts names and paths as people do: "f2" before "f10". */
export const { compare: compareNames } = new Intl.Collator(undefined, { numeric: true })

export function fileName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** Returns an effect's target without its kind: "orders" for "table:orders". */
export function targetName(target: string): string {
  return target.slice(target.indexOf(':') + 1)
}

/** Returns a folder's name, which is also used as the name of a project. */
export function folderName(path: string): string {
  return path.split(/[\\/]/).filter(Boolean).at(-1) ?? ''
}

export function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}

/** Returns "just now", "4 min ago" or "2 h ago"; empty without a time. */
export function minutesAgo(time: number | null | undefined, now = Date.now()): string {
  if (!time) return ''
  const minutes = Math.round((now - time) / MINUTE)
  if (minutes < 1) return 'just now'
  return minutes < 60 ? `${minutes} min ago` : `${Math.round(minutes / 60)} h ago`
}

/** Cached, since creating a formatter is slow. */
let clockFormat: Intl.DateTimeFormat | undefined

/** Formats the time of day in the user's locale. */
export function clock(time: string | number): string {
  clockFormat ??= new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })
  return clockFormat.format(new Date(time))
}

/** Returns "today", "yesterday", "3 days ago" or "on Mar 4", by calendar days; empty without a time. */
export function daysAgo(time: number | null | undefined, now = Date.now()): string {
  if (!time) return ''
  // Round, because a day is an hour longer or shorter when the clocks change.
  const days = Math.round((midnight(now) - midnight(time)) / DAY)
  if (days <= 0) return 'today'
  if (days === 1) return 'yesterday'
  if (days < 7) return `${days} days ago`
  return `on ${new Date(time).toLocaleDateString(undefined, { month: 'short', day: 'numeric' })}`
}

function midnight(time: number): number {
  return new Date(time).setHours(0, 0, 0, 0)
}
