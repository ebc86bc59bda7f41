import { layersAllow, layerTakes } from '../core/layers/layers.ts'
import { type ShortcutId, shortcuts } from '../core/shortcuts.ts'
import { bindings } from './bindings.ts'
import { inField } from './keys/focus.ts'

/** Whether the result of the last shortcut is still to be drawn. */
let isDrawing = false

/** Runs the shortcut for a key press, unless an open layer handles the key. */
export function dispatchShortcut(event: KeyboardEvent): void {
  // While text is being composed, all keys belong to the input method, including Enter and Escape.
  if (event.isComposing || layerTakes(event)) return
  const id = shortcutFor(event)
  if (!id || !layersAllow(id)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  // Repeat a held key only as fast as the page is drawn. Otherwise files would pass unseen, even seconds after the
  // release.
  if (event.repeat && isDrawing) return
  isDrawing = true
  requestAnimationFrame(() => {
    isDrawing = false
  })
  bindings[id].run(event)
}

/** Returns the first shortcut in the table that matches and is available. */
function shortcutFor(event: KeyboardEvent): ShortcutId | undefined {
  const writing = inField()
  return shortcuts.find(({ id }) => {
    const { key, inFields, when } = bindings[id]
    return key(event) && (!writing || inFields) && (!when || when())
  })?.id
}
