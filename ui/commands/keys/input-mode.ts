import { takeFocus } from '../../review/pane/focus.ts'
import { onPanelRow } from './focus.ts'

const MODIFIERS = ['Shift', 'Meta', 'Control', 'Alt']

/** Lets styles tell whether the person is at the keyboard or the mouse, and whether a click would be a ⌘-click. */
export function startInputMode(): void {
  addEventListener('pointerdown', () => setMode('mouse'), true)
  addEventListener('keyup', trackCmdKey, true)
  addEventListener('blur', () => document.body.classList.remove('cmd'))
}

export function noteKeyboard(event: KeyboardEvent): void {
  trackCmdKey(event)
  if (!MODIFIERS.includes(event.key)) setMode('key')
}

/** Has the pane take the focus once it shows what a row of it opens. */
export function holdPane({ key }: KeyboardEvent): void {
  if (key === 'Enter' && onPanelRow()) takeFocus()
}

function setMode(mode: 'mouse' | 'key'): void {
  document.body.dataset.input = mode
}

function trackCmdKey({ metaKey, ctrlKey }: KeyboardEvent): void {
  document.body.classList.toggle('cmd', metaKey || ctrlKey)
}
