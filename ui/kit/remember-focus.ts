import { nameOf } from './markup/patch.ts'

/** Returns a function that restores the current focus and selection, even if the element has been redrawn elsewhere. */
export function rememberFocus(): () => void {
  const el = document.activeElement as HTMLElement | null
  if (!el || el === document.body) return () => {}
  const isField = el instanceof HTMLTextAreaElement || el instanceof HTMLInputElement
  const [start, end] = isField ? [el.selectionStart, el.selectionEnd] : []
  const { scrollTop } = el
  const selection = getSelection()
  const range =
    !isField && el.isContentEditable && selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
  return () => {
    const now = el.isConnected ? el : sameElement(el)
    if (!now) return
    now.focus({ preventScroll: true })
    if (isField && start != null) (now as typeof el).setSelectionRange(start, end!)
    if (now !== el) now.scrollTop = scrollTop
    if (range && now === el) {
      selection!.removeAllRanges()
      selection!.addRange(range)
    }
  }
}

function sameElement(el: HTMLElement): HTMLElement | undefined {
  const name = nameOf(el)
  if (!name) return undefined
  return [...document.querySelectorAll<HTMLElement>(el.localName)].find((each) => nameOf(each) === name)
}
