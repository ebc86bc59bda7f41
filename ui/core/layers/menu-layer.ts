import { moveFocus } from '../../kit/move-focus.ts'
import type { Layer } from './layers.ts'

/** Creates a menu that opens below a button, with arrow keys. `menu` and `button` are element ids, `draw` draws both. */
export function menuLayer(menu: string, button: string, draw: () => void, more?: Partial<Layer>): Layer {
  return {
    el: () => document.getElementById(menu),
    button: `#${button}`,
    draw,
    keys(event) {
      if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return false
      event.preventDefault()
      event.stopPropagation()
      const entries = document.querySelectorAll<HTMLElement>(`#${menu} :is(button, a)`)
      moveFocus([...entries], event.key === 'ArrowDown' ? 1 : -1, { wrap: true })
      return true
    },
    close(why) {
      const { activeElement, body } = document
      // After a mouse click, leave the focus on the page, where single-key shortcuts work.
      const isLost = activeElement === body && body.dataset.input === 'key'
      if (why === 'escape' || (why === 'done' && isLost)) document.getElementById(button)?.focus()
    },
    ...more,
  }
}
