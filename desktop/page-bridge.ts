import { resolve } from 'node:path'
import { asObject, asText } from '../common/json-values.ts'
import { BRIDGE } from '../common/records/desktop.ts'
import { contains } from '../src/base/files/paths.ts'
import { home } from '../src/base/state/home.ts'
import { type App, isOurPage } from './context.ts'
import { sendFeedback } from './mail.ts'
import { noteEvent, readPrefs, writePrefs } from './shell/prefs.ts'
import { openDownload } from './update-dialogs.ts'

type Member = keyof typeof BRIDGE

/** Handles the requests and messages of the engine's page. Those of any other page are ignored. */
export function answerPage(app: App): void {
  const { shell, window } = app

  const requests: Partial<Record<Member, (argument: unknown) => unknown>> = {
    pickFolder: () => shell.pickFolder(window.current(), 'Choose a project', 'Choose a git repository to watch'),
    getApp: () => ({
      openAtLogin: shell.openAtLogin(),
      keepRunning: readPrefs().keepRunning !== false,
      version: shell.facts.version,
      logs: home('server.log'),
      os: shell.facts.system,
      arch: shell.facts.arch,
    }),
    setApp(change) {
      const { openAtLogin, keepRunning } = asObject(change)
      if (typeof openAtLogin === 'boolean') shell.setOpenAtLogin(openAtLogin)
      if (typeof keepRunning === 'boolean') writePrefs({ keepRunning })
    },
    capture() {
      const shown = window.current()
      return shown && !shown.minimized ? shown.capture() : null
    },
    getUpdate: () => app.updater?.state() ?? null,
    checkUpdate: () => app.updater?.check(true) ?? null,
  }

  const messages: Partial<Record<Member, (argument: unknown) => void>> = {
    setBadge(count) {
      if (typeof count !== 'number') return
      const whole = Math.min(Math.floor(count), 99)
      shell.setBadge(whole > 0 ? String(whole) : '')
    },
    reveal(path) {
      if (typeof path === 'string' && contains(home(), resolve(path))) shell.reveal(resolve(path))
    },
    notify(notice) {
      const { title, body, session } = asObject(notice)
      if (typeof title !== 'string') return
      const short = { title: title.slice(0, 120), body: asText(body).slice(0, 200) }
      const click = () => (typeof session === 'string' ? window.tell('quillmap:open-change', session) : window.show())
      if (shell.notify(short, { click })) app.refreshTray()
    },
    feedback: (note) => sendFeedback(app, asText(note)),
    diagnostics: () => void app.saveDiagnostics(),
    pageError(text) {
      if (typeof text === 'string') noteEvent(`page error: ${text.slice(0, 2000)}`)
    },
    restartToUpdate: () => app.updater?.restart(),
    downloadUpdate: () => openDownload(app),
    setUpdateChannel(channel) {
      if (channel === 'beta' || channel === 'stable') app.updater?.setChannel(channel)
    },
  }

  for (const [member, run] of Object.entries(requests)) {
    const { channel } = BRIDGE[member as Member]
    shell.answer(channel, (from, argument) => (isOurPage(app, from) ? run(argument) : null))
  }
  for (const [member, run] of Object.entries(messages)) {
    const { channel } = BRIDGE[member as Member]
    shell.onMessage(channel, (from, argument) => {
      if (isOurPage(app, from)) run(argument)
    })
  }
}
