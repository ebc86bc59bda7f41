import { takeFocus } from '../../review/pane/focus.ts'
import { onPanelRow } from './focus.ts'

const MODIFIERS = ['Shift', 'Meta', 'Control', 'Alt']

/** Tells styles whether the user is using the keyboard or the mouse, and whether ⌘ is pressed. */
export function startInputMode(): void {
  addEventListener('pointerdown', () => setMode('mouse'), true)
  addEventListener('keyup', trackCmdKey, true)
  addEventListener('blur', () => document.body.classList.remove('cmd'))
}

export function noteKeyboard(event: KeyboardEvent): void {
  trackCmdKey(event)
  if (!MODIFIERS.includes(event.key)) setMode('key')
}

/** Keeps the focus in the pane when Enter opens one of its rows. */
export function holdPane({ key }: KeyboardEvent): void {
  if (key === 'Enter' && onPanelRow()) takeFocus()
}

function setMode(mode: 'mouse' | 'key'): void {
  document.body.dataset.input = mode
}

function trackCmdKey({ metaKey, ctrlKey }: KeyboardEvent): void {
  document.body.classList.toggle('cmd', metaKey || ctrlKey)
}
