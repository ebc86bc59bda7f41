import type { Layer } from '../../core/layers.ts'
import { moveFocus } from '../../kit/move-focus.ts'

/**
 * The layer of a menu that its button opens and closes, both given by their ids. The arrows go from entry to entry, and
 * Escape leads back to the button.
 */
export function menuLayer(menu: string, button: string, close: () => void): Layer {
  return {
    el: () => document.getElementById(menu),
    button: `#${button}`,
    keys(event) {
      if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return false
      event.preventDefault()
      event.stopPropagation()
      const entries = document.querySelectorAll<HTMLElement>(`#${menu} :is(button, a)`)
      moveFocus([...entries], event.key === 'ArrowDown' ? 1 : -1, { wrap: true })
      return true
    },
    close(why) {
      close()
      if (why === 'escape') document.getElementById(button)?.focus()
    },
  }
}
