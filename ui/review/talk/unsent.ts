import { copyText, toast } from '../../kit/toast.ts'
import { lastTyped, unsentDrafts } from './sending/drafts.ts'
import { unsentAnswers } from './sending/state.ts'

/** What was written and not sent: about one change, or about all. */
export const unsentTexts = (changeId?: string) => [...unsentDrafts(changeId), ...unsentAnswers(changeId)]

/** Puts texts on the clipboard. */
export function copyUnsent(texts: readonly string[]): void {
  void copyText(texts.join('\n\n'), 'Copied')
}

const WHERE = 'Search has your unsent text'

/** Something has gone that the person may have been writing about: says where the texts are. */
export function tellUnsent(gone: string, texts: readonly string[]): void {
  // Another box may take the place of this one and its focus, and what is typed on would go to another agent.
  document.querySelector<HTMLElement>('#pane textarea:focus')?.blur()
  if (texts.length > 0) toast(`${gone} has gone · ${WHERE}`, { label: 'Copy', run: () => copyUnsent(texts) })
  else toast(`${gone} has no changes any more`)
}

/** The same for those who wrote on meanwhile, and look up now. */
export function tellLateText(): void {
  const text = lastTyped()
  if (text.trim()) toast(`That box has gone · ${WHERE}`, { label: 'Copy', run: () => copyUnsent([text]) })
}
