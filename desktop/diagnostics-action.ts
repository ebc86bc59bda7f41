import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { home, PKG_ROOT } from '../src/base/state/home.ts'
import { type App, engineAnswers, MAKER, NAME } from './context.ts'
import { openMail } from './mail.ts'
import { noteEvent } from './shell/prefs.ts'

type Diagnostics = typeof import('../src/account/diagnostics.ts')

/** Saves a problem report and shows it. Works without the page and the engine. */
export async function saveDiagnostics(app: App): Promise<void> {
  const { shell } = app
  try {
    const facts = await appFacts(app)
    const module = pathToFileURL(join(PKG_ROOT, 'dist/src/diagnostics.js')).href
    // Other folders may require the user's permission.
    const file = ((await import(module)) as Diagnostics).saveDiagnostics(home('diagnostics'), facts)
    const name = basename(file)
    const chosen = await shell.ask(app.window.current(), {
      kind: 'info',
      message: 'Diagnostics saved',
      detail: `${name} has logs and file paths, but no code or comments. Attach it to an email to ${MAKER}; Finder shows where it is.`,
      buttons: [`Email ${MAKER}`, 'Show in Finder', 'Done'],
      default: 0,
      cancel: 2,
    })
    if (chosen < 2) shell.reveal(file)
    if (chosen === 0) {
      const subject = `${NAME} problem report (${shell.facts.version})`
      openMail(app, subject, `What happened:\n\n\nPlease attach ${name} (Finder shows it).`)
    }
  } catch (error) {
    const { message } = error as Error
    noteEvent(`diagnostics failed: ${message}`)
    await shell.ask(app.window.current(), {
      kind: 'warning',
      message: 'Couldn’t save diagnostics',
      detail: message,
      buttons: ['OK'],
    })
  }
}

async function appFacts(app: App): Promise<Record<string, string>> {
  const { version, system, shell } = app.shell.facts
  const window = app.window.current()
  // The request's own timeout may be late on an overloaded machine.
  const answering = await Promise.race([engineAnswers(app, 1500), wait(1600, false)])
  const whose = app.engine.own() ? 'started by the app' : 'shared with a background service'
  return {
    app: `${NAME} ${version}`,
    macOS: system,
    [shell.name]: shell.version,
    engine: `${whose}, ${answering ? 'answering' : 'not answering'}`,
    window: window ? (window.crashed ? 'crashed' : 'open') : 'closed',
    uptime: `${Math.round(process.uptime() / 60)} min`,
  }
}
