import { typeOn } from '../../review/talk/sending/drafts.ts'
import { tellLateText } from '../../review/talk/unsent.ts'
import { inField } from './focus.ts'

/** The next letter of somebody who writes comes sooner. */
const PAUSE_MS = 1000
const MODIFIERS = ['Shift', 'Meta', 'Control', 'Alt', 'AltGraph', 'CapsLock']

/** The last thing that the person did was to type into this field. */
let typing: { field: Element; at: number } | undefined

let telling: ReturnType<typeof setTimeout> | undefined

/** Learns when something is typed, and when somebody leaves a field on purpose. */
export function startTypingOn(): void {
  document.addEventListener(
    'input',
    (event) => {
      if (event instanceof InputEvent) typing = { field: event.target as Element, at: performance.now() }
    },
    true,
  )
  addEventListener('pointerdown', () => (typing = undefined), true)
}

/**
 * Takes what is typed on after a field has vanished under somebody's hands: that is no shortcut, and belongs to what was
 * written there.
 */
export function takeLateLetters(event: KeyboardEvent): void {
  const { key, metaKey, ctrlKey } = event
  if (MODIFIERS.includes(key)) return
  const isText = (key.length === 1 || key === 'Enter' || key === 'Backspace') && !metaKey && !ctrlKey
  // Elsewhere they may lead out of the field.
  const isMove = /^(Arrow|Home|End|Delete)/.test(key) && typing?.field.matches('textarea') === true
  if (inField() && isMove) return
  if (!typing || inField() || !(isText || isMove) || performance.now() - typing.at > PAUSE_MS) {
    typing = undefined
    return
  }
  typing.at = performance.now()
  event.preventDefault()
  event.stopImmediatePropagation()
  if (!isText || !typing.field.matches('#ctext, #rtext, #atext')) return
  typeOn(key)
  clearTimeout(telling)
  telling = setTimeout(tellLateText, PAUSE_MS)
}
