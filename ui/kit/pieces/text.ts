const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** A number as the page writes it: 12,345. */
export function grouped(count: number): string {
  // Most are small, and there are thousands on a large map.
  return count < 1000 ? String(count) : count.toLocaleString('en-US')
}

/** The count with its word: "1 file", "3 files". */
export function plural(count: number, word: string): string {
  return `${grouped(count)} ${word}${count === 1 ? '' : 's'}`
}

/** "line 3" or "lines 3–5". */
export function linesLabel(from: number, to: number): string {
  return from === to ? `line ${from}` : `lines ${from}–${to}`
}

/** A path's last part. */
export function fileName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** What an effect is on, without its kind: "orders" for "table:orders". */
export function targetName(target: string): string {
  return target.slice(target.indexOf(':') + 1)
}

/** A project goes by the name of its folder. */
export function folderName(path: string): string {
  return path.split(/[\\/]/).filter(Boolean).at(-1) ?? ''
}

export function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}

/** "just now", "4 min ago" or "2 h ago"; empty without a time. */
export function minutesAgo(time: number | null | undefined, now = Date.now()): string {
  if (!time) return ''
  const minutes = Math.round((now - time) / MINUTE)
  if (minutes < 1) return 'just now'
  return minutes < 60 ? `${minutes} min ago` : `${Math.round(minutes / 60)} h ago`
}

/** Making one takes longer than writing all the times on a page. */
let clockFormat: Intl.DateTimeFormat | undefined

/** The time of day, as the person's machine writes it. */
export function clock(time: string | number): string {
  clockFormat ??= new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })
  return clockFormat.format(new Date(time))
}

/** By the calendar: "today", "yesterday", "3 days ago" or "on Mar 4"; empty without a time. */
export function daysAgo(time: number | null | undefined, now = Date.now()): string {
  if (!time) return ''
  // Rounded, since a day on which the clocks change is an hour longer or shorter.
  const days = Math.round((midnight(now) - midnight(time)) / DAY)
  if (days <= 0) return 'today'
  if (days === 1) return 'yesterday'
  if (days < 7) return `${days} days ago`
  return `on ${new Date(time).toLocaleDateString(undefined, { month: 'short', day: 'numeric' })}`
}

function midnight(time: number): number {
  return new Date(time).setHours(0, 0, 0, 0)
}
