import { accountBackend, FEEDBACK_TO } from '../common/build-settings.ts'
import { type App, NAME } from './context.ts'

/** Whether anybody gets what a person writes to the makers. */
export const takesFeedback = () => FEEDBACK_TO !== '' || accountBackend(process.env).url !== ''

/** Opens a new message to the makers, ready to send. */
export function openMail({ shell }: App, subject: string, body: string): void {
  shell.openOutside(`mailto:${FEEDBACK_TO}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`)
}

/** The same with a person's note and what their copy is. */
export function sendFeedback(app: App, note: string): void {
  const { version, system, arch } = app.shell.facts
  // Half an emoji that the cut leaves can't be written into an address.
  const short = note.slice(0, 6000).replace(/[\uD800-\uDBFF]$/, '')
  const about = `${NAME} ${version} · macOS ${system} · ${arch}`
  openMail(app, `${NAME} feedback (${version})`, `${short}\n\n\n—\n${about}`)
}
