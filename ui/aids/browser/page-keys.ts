import { pageState } from '../../core/state/state.ts'
import { isMac } from '../../kit/pieces/keys.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { goTo, selectedText, send, setControl, toggleAnnotating } from './control.ts'
import { keyInput } from './stream/input.ts'
import { overlay } from './stream/overlay.ts'
import { activeTab, browserShown, liveState } from './stream/tabs.ts'
import { editAddress } from './toolbar.ts'

/** Browser shortcuts with ⌘ or Ctrl, by key. */
const COMMANDS: Record<string, () => void> = {
  l: editAddress,
  r: () => goTo('reload'),
  '[': () => goTo('back'),
  ']': () => goTo('forward'),
  c: () => void copyFrom(false),
  x: () => void copyFrom(true),
  v: () => void paste(),
}

/** Handles keys for the watched page before the shortcuts can. */
export function browserKeys(event: KeyboardEvent): void {
  if (!isForPage(event) || !takeKey(event)) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Sends keyup events to the watched page. */
export function startPageKeys(): void {
  const release = (event: KeyboardEvent) => {
    if (!liveState.inControl || !isForPage(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    send(keyInput(event, 'up'))
  }
  document.addEventListener('keyup', release, true)
}

/** Our own fields, questions of the page, open sheets and the feedback form keep their keys. */
const isForPage = ({ target }: KeyboardEvent) =>
  browserShown() &&
  !(
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('input, textarea, select, #bvAsk *'))
  ) &&
  !document.querySelector('.sheet:not([hidden])') &&
  !pageState.feedback?.isOpen()

function takeKey(event: KeyboardEvent): boolean {
  const { key, metaKey, ctrlKey, altKey, shiftKey } = event
  const isPlain = !metaKey && !ctrlKey && !altKey
  if (!liveState.inControl) {
    if (isPlain && activeTab() && key === 't') setControl(true)
    else if (isPlain && activeTab() && key === 'a') toggleAnnotating()
    else if (overlay.on() && key === 'Escape') overlay.setOn(false)
    else if (overlay.on() && key === 'Enter' && (metaKey || ctrlKey)) overlay.send()
    else return false
    return true
  }
  // On a Mac, Ctrl combinations go to the page, which may contain a terminal.
  const isCommand = !altKey && (isMac() ? metaKey && !ctrlKey : metaKey !== ctrlKey)
  const command = isCommand ? COMMANDS[key] : undefined
  if ((metaKey || ctrlKey) && key === 'Escape') setControl(false)
  else if (command && !(shiftKey && 'cxv'.includes(key))) command()
  else send(keyInput(event, 'down'))
  return true
}

async function copyFrom(cut: boolean): Promise<void> {
  const text = await selectedText()
  if (!text || !(await copyText(text, '', 'Couldn’t copy to the clipboard')) || !cut) return
  const key = { key: 'Backspace', code: 'Backspace', keyCode: 8, mods: 0, location: 0, repeat: false }
  for (const ev of ['down', 'up'] as const) send({ type: 'key', ev, ...key })
}

async function paste(): Promise<void> {
  try {
    const text = await navigator.clipboard.readText()
    if (text) send({ type: 'text', text })
  } catch {
    toast('Couldn’t read the clipboard')
  }
}
