import { layersAllow, layerTakes } from '../core/layers/layers.ts'
import { type ShortcutId, shortcuts } from '../core/shortcuts.ts'
import { bindings } from './bindings.ts'
import { inField } from './keys/focus.ts'

/** Runs the shortcut that a key press means. What lies in front of the page is asked first. */
export function dispatchShortcut(event: KeyboardEvent): void {
  // A word that is put together from several keys takes them all, also Enter and Escape.
  if (event.isComposing || layerTakes(event)) return
  const id = shortcutFor(event)
  if (!id || !layersAllow(id)) return
  event.preventDefault()
  event.stopImmediatePropagation()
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
