import { copyText, toast } from '../../kit/toast.ts'
import { unsentDrafts } from './sending/drafts.ts'
import { unsentAnswers } from './sending/state.ts'

/** What was written and not sent: about one change, or about all. */
export const unsentTexts = (change?: string) => [...unsentDrafts(change), ...unsentAnswers(change)]

/** Puts texts on the clipboard. */
export function copyUnsent(texts: readonly string[]): void {
  void copyText(texts.join('\n\n'), 'Copied')
}

/** Something has gone that the person may have been writing about: says where the texts are. */
export function tellUnsent(gone: string, texts: readonly string[]): void {
  // Else they would write on in another box that takes its place, for another agent.
  if (document.activeElement?.matches('textarea')) (document.activeElement as HTMLElement).blur()
  if (texts.length === 0) return
  const copy = { label: 'Copy', run: () => copyUnsent(texts) }
  toast(`${gone} has gone · what you wrote is under “Search or run…”, Copy unsent text`, copy)
}
