import type { CommentTarget } from '../../../../common/records/comments.ts'
import type { Moves } from '../../../core/change/lines-now.ts'
import { pageState } from '../../../core/state/state.ts'

/**
 * What the person has written and not sent, by the box that it stands in. It lasts as long as the page, so that a look
 * elsewhere loses nothing; a box belongs to its change, so that nothing goes to another one's agent.
 */
const drafts = new Map<string, string>()

const boxOf = (place: string) => `${pageState.openId} ${place}`

/** The composer of the open change, where it is or would be. */
export function composerBox(place: Pick<CommentTarget, 'file' | 'line'> | null = pageState.target): string {
  return boxOf(place?.file ? `${place.file}:${place.line ?? ''}` : `node:${pageState.selectedId ?? 'change'}`)
}

/** The one in the Agent tab of the open change. */
export const agentBox = () => boxOf('agent')

/** The box for a reply to a comment. */
export const replyBox = (comment: string) => boxOf(`reply:${comment}`)

/** What stands in a box; empty when nothing does. */
export const draftIn = (box: string) => drafts.get(box) ?? ''

/** Keeps what stands in a box now. */
export function keepDraft(box: string, text: string): void {
  if (text) drafts.set(box, text)
  else drafts.delete(box)
}

/** The box that the person wrote in last. */
let lastBox = ''

/** The same for what the person typed there. */
export function noteTyped(box: string, text: string): void {
  lastBox = box
  keepDraft(box, text)
}

export const lastTyped = () => draftIn(lastBox)

/** Goes on with the text typed last, of which the box has gone, by a key that was pressed. */
export function typeOn(key: string): void {
  const text = draftIn(lastBox)
  keepDraft(lastBox, key === 'Backspace' ? text.slice(0, -1) : text + (key === 'Enter' ? '\n' : key))
}

/** The texts that wait to be sent: those of one change, or all. */
export function unsentDrafts(changeId?: string): string[] {
  return [...drafts].flatMap(([box, text]) =>
    text.trim() && (!changeId || box.startsWith(`${changeId} `)) ? text : [],
  )
}

/**
 * Moves the texts about lines of the open change along with these lines, except for those in the boxes `but`. The composer's
 * own box was `from`, and is `to` now.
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
  for (const { box } of found) drafts.delete(box)
  for (const { now, text } of found) addRequest(now, text)
  lastBox = found.find(({ box }) => box === lastBox)?.now ?? lastBox
}

/** What was in a box has reached its agent. Gives false when something else has been written there meanwhile. */
export function dropSent(box: string, sent: string): boolean {
  if (draftIn(box).trim() !== sent) return false
  drafts.delete(box)
  return true
}

/** Puts a prepared request into a box, on a line of its own behind what was begun there. It is never there twice. */
export function addRequest(box: string, request: string): void {
  const begun = draftIn(box)
  if (begun.includes(request.trim())) return
  keepDraft(box, begun.trim() ? `${begun.trimEnd()}\n${request}` : request)
}
