import { join } from 'node:path'
import { PKG_ROOT } from '../src/base/state/home.ts'
import { type App, engineAnswers, isOurPage, MAKER, NAME, type WindowKeeper } from './context.ts'
import { noteEvent, readPrefs, writePrefs } from './shell/prefs.ts'
import type { ShellWindow, WindowEvents } from './shell/shell.ts'

const ICON = join(PKG_ROOT, 'desktop/assets/icon.png')

/** `theApp` returns the app, which doesn't exist yet when this is called. */
export function createWindowKeeper(theApp: () => App): WindowKeeper {
  let window: ShellWindow | undefined
  let shownHash = ''
  // Requests from before the engine's address was known.
  let wishedHash = ''
  let waiting: [event: string, detail: string][] = []
  let recovering = false

  function load(hash: string): void {
    shownHash = hash
    window?.load(`${theApp().origin}/${hash}`)
  }

  function show(hash = ''): void {
    const { origin, shell } = theApp()
    if (!origin) {
      wishedHash = hash || wishedHash
      return
    }
    if (!window) {
      window = shell.openWindow(
        {
          title: NAME,
          icon: ICON,
          width: 1440,
          height: 920,
          minWidth: 960,
          minHeight: 600,
          background: '#0f0f0f',
          buttons: { x: 14, y: 13 },
        },
        events,
      )
      load(hash || wishedHash)
      for (const [event, detail] of waiting) window.dispatch(event, detail)
      wishedHash = ''
      waiting = []
      return
    }
    if (hash) load(hash)
    if (window.minimized) window.restore()
    window.show()
    window.focus()
    void recover()
  }

  /** If the engine no longer responds, finds or starts another one and loads the same page from it. */
  async function recover(): Promise<void> {
    const app = theApp()
    if (recovering || app.quitting) return
    recovering = true
    try {
      if (await engineAnswers(app, 2000)) return
      app.origin = originOf(await app.engine.join())
      if (window && !app.quitting) load(shownHash)
    } catch (error) {
      app.shell.errorBox(NAME, (error as Error).message)
    } finally {
      recovering = false
    }
  }

  /** Opens web addresses outside the engine's page in the user's browser. Ignores all others. */
  function openOutside(url: string): void {
    if (/^https?:$/.test(protocolOf(url)) && !isOurPage(theApp(), url)) theApp().shell.openOutside(url)
  }

  const events: WindowEvents = {
    close() {
      const app = theApp()
      if (app.quitting) return true
      const { keepRunning, toldAboutMenuBar } = readPrefs()
      if (keepRunning === false) app.quit()
      else if (!toldAboutMenuBar) {
        writePrefs({ toldAboutMenuBar: true })
        const notice = { title: NAME, body: `${NAME} is still running in the menu bar.` }
        app.shell.notify(notice, { click: () => show() })
      }
      return true
    },
    closed() {
      window = undefined
    },
    navigate(url) {
      if (isOurPage(theApp(), url)) return true
      openOutside(url)
      return false
    },
    newWindow(url) {
      openOutside(url)
      return false
    },
    loadFailed: () => void recover(),
    pageGone(reason, code) {
      noteEvent(`window process gone: ${reason} (code ${code})`)
      if (reason !== 'clean-exit') window?.reload()
    },
    hung: () => void askAboutHang(),
    answering: () => noteEvent('window responding again'),
  }

  async function askAboutHang(): Promise<void> {
    noteEvent('window stopped responding')
    const chosen = await theApp().shell.ask(window, {
      kind: 'warning',
      message: `${NAME} stopped responding`,
      detail: `Reload the window? Your comments and changes are kept. If this keeps happening, save diagnostics and send them to ${MAKER}.`,
      buttons: ['Reload', 'Wait', 'Save diagnostics…'],
      default: 0,
      cancel: 1,
    })
    // This triggers `pageGone`, which reloads the page.
    if (chosen === 0) window?.killPage()
    if (chosen === 2) void theApp().saveDiagnostics()
  }

  return {
    current: () => window,
    show,
    tell(event, detail = '') {
      show()
      if (window) window.dispatch(event, detail)
      else waiting.push([event, detail])
    },
  }
}

export const originOf = (port: number): string => `http://127.0.0.1:${port}`

function protocolOf(url: string): string {
  return URL.canParse(url) ? new URL(url).protocol : ''
}
