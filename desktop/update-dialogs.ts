import type { UpdateState } from '../common/records/updates.ts'
import { type App, NAME } from './context.ts'
import type { MenuItem, Question } from './shell/shell.ts'

/** Returns a menu item that shows the updater's state and starts the next step. */
export function updateItem(app: App): MenuItem {
  const { updater } = app
  const { phase, version, progress = 0 } = updater?.state() ?? {}
  switch (phase) {
    case 'ready':
      return { label: `Restart to Update to ${version}`, run: () => updater?.restart() }
    case 'manual':
      return { label: `Download ${NAME} ${version}…`, run: () => openDownload(app) }
    case 'downloading':
      return { label: `Downloading update… ${Math.round(progress * 100)}%`, disabled: true }
    case 'checking':
    case 'verifying':
      return { label: 'Checking for updates…', disabled: true }
    default:
      return updater
        ? { label: 'Check for Updates…', run: () => void checkForUpdatesByHand(app) }
        : { label: 'Check for Updates…', disabled: true }
  }
}

/** Opens the disk image of a version that must be installed manually. */
export function openDownload({ updater, shell }: App): void {
  const url = updater?.manualDownloadUrl()
  if (url) shell.openOutside(url)
}

/** Checks for a new version, and shows the result in a dialog. */
async function checkForUpdatesByHand(app: App): Promise<void> {
  const { updater, shell, window } = app
  if (!updater) return
  const ask = (question: Omit<Question, 'kind' | 'buttons'> & Partial<Question>) =>
    shell.ask(window.current(), { kind: 'info', buttons: ['OK'], ...question })

  const before = updater.state()
  if (before.phase === 'disabled') {
    const movable = app.packaged && !shell.inApplications()
    const chosen = await ask({
      message: `Updates are off for this copy of ${NAME}`,
      detail: `${before.message}.`,
      ...(movable && { buttons: ['Move to Applications', 'Not now'], default: 0, cancel: 1 }),
    })
    if (!movable || chosen !== 0) return
    app.quitting = true
    shell.moveToApplications()
    return
  }

  const { phase, message, current, channel, version } = await updater.check(true)
  if (phase === 'idle') {
    const detail = `You have ${current}${channel === 'beta' ? ' (beta)' : ''}.`
    await ask({ message: `${NAME} is up to date`, detail })
  } else if (phase === 'error') {
    await ask({ kind: 'warning', message: 'Couldn’t check for updates', detail: message })
  } else if (phase === 'manual') {
    const chosen = await ask({
      message: `${NAME} ${version} is available`,
      detail: `This version needs a one-time download: open it, drag ${NAME} to Applications and replace the old one. Your projects and settings stay.`,
      buttons: ['Download', 'Later'],
      default: 0,
      cancel: 1,
    })
    if (chosen === 0) openDownload(app)
  }
}

/**
 * Returns a function that announces each version once when it is ready. It shows no notification if the window has the
 * focus, since the page has a banner for it.
 */
export function createReadyNotice(app: App): (state: UpdateState) => void {
  const announced = new Set<string>()
  return ({ phase, version = '' }) => {
    if (phase !== 'ready' || announced.has(version)) return
    announced.add(version)
    if (app.window.current()?.focused) return
    app.shell.notify(
      {
        title: `${NAME} ${version} is ready`,
        body: `Restart when it suits you, or it installs the next time ${NAME} quits.`,
        action: 'Restart and Update',
        close: 'Later',
      },
      { click: () => app.window.show(), action: () => app.updater?.restart() },
    )
  }
}
