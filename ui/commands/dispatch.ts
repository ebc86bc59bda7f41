import { layersAllow, layerTakes } from '../core/layers/layers.ts'
import { type ShortcutId, shortcuts } from '../core/shortcuts.ts'
import { bindings } from './bindings.ts'
import { inField } from './keys/focus.ts'

/** What the last key press changed isn't on screen yet. */
let isDrawing = false

/** Runs the shortcut that a key press means. What lies in front of the page is asked first. */
export function dispatchShortcut(event: KeyboardEvent): void {
  // A word that is put together from several keys takes them all, also Enter and Escape.
  if (event.isComposing || layerTakes(event)) return
  const id = shortcutFor(event)
  if (!id || !layersAllow(id)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  // A held key goes as fast as the page is drawn: else files would pass unseen, and on for seconds after it was let go.
  if (event.repeat && isDrawing) return
  isDrawing = true
  requestAnimationFrame(() => {
    isDrawing = false
  })
  bindings[id].run(event)
}

/** The first in the table's order that works at the moment. */
function shortcutFor(event: KeyboardEvent): ShortcutId | undefined {
  const writing = inField()
  return shortcuts.find(({ id }) => {
    const { key, inFields, when } = bindings[id]
    return key(event) && (!writing || inFields) && (!when || when())
  })?.id
}
