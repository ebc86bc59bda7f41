import { accountBackend, FEEDBACK_TO } from '../common/build-settings.ts'
import { type App, NAME } from './context.ts'

/** Whether the user can send feedback. */
export const takesFeedback = () => FEEDBACK_TO !== '' || accountBackend(process.env).url !== ''

/** Opens a new email to the makers. */
export function openMail({ shell }: App, subject: string, body: string): void {
  shell.openOutside(`mailto:${FEEDBACK_TO}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`)
}

/** Opens an email with the user's feedback and the versions of app and system. */
export function sendFeedback(app: App, note: string): void {
  const { version, system, arch } = app.shell.facts
  // `encodeURIComponent` throws if the cut leaves half of an emoji.
  const short = note.slice(0, 6000).replace(/[\uD800-\uDBFF]$/, '')
  const about = `${NAME} ${version} · macOS ${system} · ${arch}`
  openMail(app, `${NAME} feedback (${version})`, `${short}\n\n\n—\n${about}`)
}
