import { DEFAULT_PORT } from '../../../common/engine-port.ts'
import type { Connection } from '../../core/engine/engine-events.ts'
import { desktop } from '../../core/state/state.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { toast } from '../../kit/toast.ts'

/** A restart takes less time. */
const PATIENCE_MS = 10_000

let waiting: ReturnType<typeof setTimeout> | undefined

/** Shows that the connection to the engine is lost and, if that lasts, how to start the engine again. */
export function showConnection(state: Connection): void {
  const line = byId('conn')
  const isLost = state === 'lost'
  if (isLost === !line.hidden) return
  line.hidden = !isLost
  clearTimeout(waiting)
  if (!isLost) return
  draw(line, html`Reconnecting to Quillo…`)
  waiting = setTimeout(() => {
    draw(line, stoppedHtml())
    // The sidebar may be hidden.
    if (!line.checkVisibility({ visibilityProperty: true })) toast(line.textContent)
  }, PATIENCE_MS)
}

function stoppedHtml(): Html {
  const port = Number(location.port) || DEFAULT_PORT
  const how = desktop
    ? html`Quit the app and open it again.`
    : html`Start it with <code>quillmap up${port !== DEFAULT_PORT && ` --port ${port}`}</code>, or as you did before.`
  return html`<b>Quillo has stopped.</b> ${how} This page keeps your texts and marks until then.`
}
