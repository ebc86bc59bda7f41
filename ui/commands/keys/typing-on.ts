import { typeOn } from '../../review/talk/sending/drafts.ts'
import { tellLateText } from '../../review/talk/unsent.ts'
import { inField } from './focus.ts'

/** After a longer pause, the next key isn't a continuation of the typing. */
const PAUSE_MS = 1000
const MODIFIERS = ['Shift', 'Meta', 'Control', 'Alt', 'AltGraph', 'CapsLock']

/** The field into which the user is typing, and the time of the last key press. */
let typing: { field: Element; at: number } | undefined

let telling: ReturnType<typeof setTimeout> | undefined

/** Keeps track of typing. A click ends it, since the user has left the field on purpose. */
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
 * Handles keys that are typed after their field has disappeared. They aren't shortcuts, but belong to the field's
 * draft.
 */
export function takeLateLetters(event: KeyboardEvent): void {
  const { key, metaKey, ctrlKey } = event
  if (MODIFIERS.includes(key)) return
  const isText = (key.length === 1 || key === 'Enter' || key === 'Backspace') && !metaKey && !ctrlKey
  // In other fields, these keys may move the focus out of the field.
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
