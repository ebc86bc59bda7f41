import type { CommentTarget } from '../../../../common/records/comments.ts'
import type { Moves } from '../../../core/change/lines-now.ts'
import type { Replacement } from '../../../core/state/per-change.ts'
import { pageState } from '../../../core/state/state.ts'

/**
 * Unsent texts, by the key of their text field. They are kept until the page is closed, so users can look elsewhere
 * without losing them. The key contains the change's id, so a text never gets to an agent of another change. The next
 * change in the worktree has the same id; see `swapDrafts`.
 */
const drafts = new Map<string, string>()

const boxOf = (place: string) => `${pageState.openId} ${place}`

/** Returns the key of the composer at a place in the open change. */
export function composerBox(place: Pick<CommentTarget, 'file' | 'line'> | null = pageState.target): string {
  return boxOf(place?.file ? `${place.file}:${place.line ?? ''}` : `node:${pageState.selectedId ?? 'change'}`)
}

/** Returns the key of the message field in the Agent tab. */
export const agentBox = () => boxOf('agent')

export const replyBox = (comment: string) => boxOf(`reply:${comment}`)

/** Empty if there is none. */
export const draftIn = (box: string) => drafts.get(box) ?? ''

export function keepDraft(box: string, text: string): void {
  if (text) drafts.set(box, text)
  else drafts.delete(box)
}

/** The text field that the user typed in last. */
let lastBox = ''

/** Like `keepDraft`, for a text that the user has typed. */
export function noteTyped(box: string, text: string): void {
  lastBox = box
  keepDraft(box, text)
}

export const lastTyped = () => draftIn(lastBox)

/** Adds a pressed key to the text typed last, after its field has disappeared. */
export function typeOn(key: string): void {
  const text = draftIn(lastBox)
  keepDraft(lastBox, key === 'Backspace' ? text.slice(0, -1) : text + (key === 'Enter' ? '\n' : key))
}

/** Returns the unsent texts of one change, or of all. */
export function unsentDrafts(changeId?: string): string[] {
  const isOwn = (box: string) => !changeId || [' ', '|'].some((end) => box.startsWith(changeId + end))
  return [...drafts].flatMap(([box, text]) => (text.trim() && isOwn(box) ? text : []))
}

/**
 * Called when another change has started in a worktree. Removes the texts about the previous one from their fields, and
 * restores those of a change that comes back. Returns the removed texts.
 */
export function swapDrafts(id: string, { before, now }: Replacement, but: ReadonlySet<string>): string[] {
  const [own, aside, back] = [`${id} `, `${id}|${before} `, `${id}|${now} `]
  const moved = (from: string, to: string) =>
    [...drafts].flatMap(([box, text]) =>
      box.startsWith(from) && !but.has(box) ? { box, text, now: to + box.slice(from.length) } : [],
    )
  const removed = moved(own, aside)
  moveAll([...removed, ...moved(back, own)])
  return removed.map(({ text }) => text).filter((text) => text.trim())
}

/**
 * Moves the texts about lines of the open change along with these lines, except for those in `but`. The composer's key
 * was `from`, and is now `to`.
 */
export function moveDrafts(
  { path, follow }: Moves,
  { from, to }: { from: string; to: string },
  but: ReadonlySet<string>,
): void {
  const found = [...drafts].flatMap(([box, text]) => {
    const [, file, line] =
      box.startsWith(boxOf('')) && !but.has(box) ? (/^(.+):(\d+)$/s.exec(box.slice(boxOf('').length)) ?? []) : []
    const isLine = file && !file.startsWith('node:')
    return isLine ? { box, text, now: box === from ? to : boxOf(`${path(file)}:${follow(file, Number(line))}`) } : []
  })
  moveAll(found)
}

function moveAll(moves: readonly { box: string; now: string; text: string }[]): void {
  for (const { box } of moves) drafts.delete(box)
  for (const { now, text } of moves) addRequest(now, text)
  lastBox = moves.find(({ box }) => box === lastBox)?.now ?? lastBox
}

/** Deletes a text that was sent. Returns false, and keeps the text, if the user has changed it in the meantime. */
export function dropSent(box: string, sent: string): boolean {
  if (draftIn(box).trim() !== sent) return false
  drafts.delete(box)
  return true
}

/** Adds a prepared request on a new line after existing text, unless the text already contains it. */
export function addRequest(box: string, request: string): void {
  const begun = draftIn(box)
  if (begun.includes(request.trim())) return
  keepDraft(box, begun.trim() ? `${begun.trimEnd()}\n${request}` : request)
}
