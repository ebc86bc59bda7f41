import type { Replacement } from '../../core/state/per-change.ts'
import { pageState } from '../../core/state/state.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { lastTyped, swapDrafts, unsentDrafts } from './sending/drafts.ts'
import { closeComposer } from './sending/messages.ts'
import { forgetChoice, inProgress, unsentAnswers } from './sending/state.ts'

/** Returns the unsent texts of one change, or of all. */
export const unsentTexts = (changeId?: string) => [...unsentDrafts(changeId), ...unsentAnswers(changeId)]

export function copyUnsent(texts: readonly string[]): void {
  void copyText(texts.join('\n\n'), 'Copied')
}

const WHERE = 'Search has your unsent text'

/** Tells the user that a change or file has gone, and where to find unsent texts about it. */
export function tellUnsent(gone: string, texts: readonly string[]): void {
  // Another text field may take the focus, and what the user types next would go to another agent.
  document.querySelector<HTMLElement>('#pane textarea:focus')?.blur()
  if (texts.length > 0) toast(`${gone} has gone · ${WHERE}`, { label: 'Copy', run: () => copyUnsent(texts) })
  else toast(`${gone} is no longer listed`)
}

/** The same for users who have continued to type and notice it only now. */
export function tellLateText(): void {
  const text = lastTyped()
  if (text.trim()) toast(`That box has gone · ${WHERE}`, { label: 'Copy', run: () => copyUnsent([text]) })
}

/** Keeps unsent texts from the agent of the next change in the same worktree. */
export function leaveTexts(changeId: string, names: Replacement): void {
  forgetChoice(changeId)
  const texts = swapDrafts(changeId, names, inProgress.boxes)
  if (pageState.openId !== changeId) return
  closeComposer()
  // Its title may already be that of the next change.
  if (texts.length > 0) tellUnsent('That change', texts)
}
