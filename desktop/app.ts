import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { BRIDGE } from '../common/records/desktop.ts'
import { realPath } from '../src/base/files/paths.ts'
import { home, PKG_ROOT } from '../src/base/state/home.ts'
import { type App, NAME } from './context.ts'
import { saveDiagnostics } from './diagnostics-action.ts'
import { createEngineChild } from './engine/engine-child.ts'
import { shellPath } from './engine/login-path.ts'
import { menuRows } from './menu.ts'
import { answerPage } from './page-bridge.ts'
import { describe, noteEvent, readPrefs, writePrefs } from './shell/prefs.ts'
import type { Shell } from './shell/shell.ts'
import { installTray } from './tray.ts'
import { createReadyNotice } from './update-dialogs.ts'
import { isBuiltApp } from './updates/update-policy.ts'
import { Updater } from './updates/updater.ts'
import { createWindowKeeper, originOf } from './window.ts'

const SETUP = '#setup'

export async function runDesktop(shell: Shell): Promise<void> {
  process.on('uncaughtException', (error) => noteEvent(`main process error: ${describe(error)}`))
  process.on('unhandledRejection', (error) => noteEvent(`main process rejection: ${describe(error)}`))

  const setupHash = (args: string[]) => (args.includes('--setup') ? SETUP : '')
  const first = await shell.lockInstance((args) => app.window.show(setupHash(args)))
  if (!first) return shell.quit()
  shell.setNames('quillmap', NAME)

  const app: App = {
    shell,
    engine: createEngineChild(shell, () => app.quitting),
    window: createWindowKeeper(() => app),
    updater: undefined,
    packaged: shell.facts.packaged || isBuiltApp(realPath(shell.facts.code), realPath(shell.facts.resources)),
    origin: undefined,
    quitting: false,
    updating: false,
    quit() {
      app.quitting = true
      shell.quit()
    },
    saveDiagnostics: () => saveDiagnostics(app),
    refreshTray: () => {},
  }
  answerPage(app)
  shell.onActivate(() => app.window.show())
  shell.onQuit(() => {
    app.quitting = true
    const ended = app.engine.stop()
    // The installer doesn't wait until the engine has ended.
    return app.updating ? undefined : ended
  })

  await shell.ready()
  if (process.platform !== 'win32') process.env.PATH = shellPath(process.env)
  if (!app.packaged) shell.setDockIcon(join(PKG_ROOT, 'desktop/assets/icon.png'))
  try {
    mkdirSync(home(), { recursive: true })
  } catch (error) {
    shell.errorBox(NAME, `${NAME} can't make its folder ${home()}: ${(error as Error).message}`)
    return app.quit()
  }
  // Earlier versions stored a key here. Reading it would make the system ask for the user's password.
  rmSync(home('openrouter-key.bin'), { force: true })
  const updater = createUpdater(app)
  app.updater = updater
  shell.setMenu(menuRows(app))
  app.refreshTray = installTray(app)

  try {
    app.origin = originOf(await app.engine.start())
  } catch (error) {
    shell.errorBox(NAME, (error as Error).message)
    return app.quit()
  }
  app.window.show(setupHash(shell.facts.args))
  await updater.start()
}

function createUpdater(app: App): Updater {
  const { shell } = app
  const tellReady = createReadyNotice(app)
  return new Updater({
    shell,
    home: home(),
    packaged: app.packaged,
    prefs: readPrefs,
    savePrefs: writePrefs,
    changed(state) {
      shell.setMenu(menuRows(app))
      app.window.current()?.push(BRIDGE.onUpdate.channel, state)
      tellReady(state)
    },
    quitting() {
      app.quitting = true
      app.updating = true
    },
  })
}
