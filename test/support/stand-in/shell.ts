import { spawn } from 'node:child_process'
import { join } from 'node:path'
import type { MenuItem, Row, Shell } from '../../../desktop/shell/shell.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { createBridge } from './bridge.ts'
import type { StandInFacts } from './facts.ts'
import { createInstaller } from './installer.ts'
import { lockInstance } from './instance.ts'
import { runTool } from './tools.ts'
import { openPlayedWindow, type PlayedWindow } from './window.ts'
import { createWire, type Told } from './wire.ts'

// The path of an app in the Applications folder.
const PROGRAM = '/Applications/Quillo.app/Contents/MacOS/Quillo'

/** A mock desktop that writes what the app shows, and performs the user's actions. */
export function createStandInShell(facts: StandInFacts): Shell {
  const wire = createWire(act, () => quit())
  const { say } = wire
  const bridge = createBridge()
  const installer = createInstaller(wire, () => quit())
  const args = process.argv.slice(2)

  let window: PlayedWindow | undefined
  // Kept after the window has closed, since its page may still send messages.
  let lastWindow: PlayedWindow | undefined
  let menu: Row[] = []
  let trayRows: Row[] = []
  let clickTray = () => {}
  let activate = () => {}
  let beforeQuit: () => Promise<void> | undefined = () => undefined
  let count = 0
  const dialogs = new Map<number, (answer: Told) => void>()
  const notices = new Map<number, { click(): void; action?(): void }>()

  function quit(): void {
    const held = beforeQuit()
    if (held) {
      void held.then(quit, quit)
      return
    }
    window?.close()
    say('quit')
    // Wait until the last line has been written.
    process.stdout.write('', () => process.exit(0))
  }

  function openDialog<T>(call: string, members: Record<string, unknown>, read: (answer: Told) => T): Promise<T> {
    const dialog = ++count
    say(call, { dialog, ...members })
    return new Promise((resolve) => {
      dialogs.set(dialog, (answer) => {
        resolve(read(answer))
        dialogs.delete(dialog)
      })
    })
  }

  const open = (): PlayedWindow => window ?? fail('There is no window.')

  /** The actions by name. */
  const doings: Record<string, (told: Told) => unknown> = {
    menu: ({ path, byKeys }) => choose(menu, path, byKeys === true),
    trayClick: () => clickTray(),
    async tray({ path }) {
      const before = trayRows
      clickTray()
      // The app requests the changes from the engine before it shows the menu.
      while (trayRows === before) await new Promise((resolve) => setTimeout(resolve, 5))
      choose(trayRows, path, false)
    },
    answer(told) {
      const settle = dialogs.get(Number(told.dialog)) ?? fail(`No dialog ${told.dialog} waits for an answer.`)
      settle(told)
    },
    notice({ notice, press }) {
      const on = notices.get(Number(notice)) ?? fail(`There is no notification ${notice}.`)
      if (press === 'body') on.click()
      else if (press === 'action') on.action?.()
      else if (press !== 'close') fail(`A notification has no ${press}.`)
      notices.delete(Number(notice))
    },
    bridge: ({ member, args: given, from }) =>
      bridge.call(typeof from === 'string' ? from : (lastWindow?.url ?? ''), String(member), (given as unknown[])?.[0]),
    page: ({ script }) => open().evaluate(String(script)),
    drop: ({ path, on }) => open().drop(String(path), String(on)),
    navigate: ({ url }) => open().on.navigate(String(url)),
    newWindow: ({ url }) => open().on.newWindow(String(url)),
    window({ minimized, focused }) {
      if (typeof minimized === 'boolean') open().minimized = minimized
      if (typeof focused === 'boolean') open().focused = focused
    },
    closeWindow: () => open().close(),
    activate: () => activate(),
    killPage: ({ reason, code }) => open().gone(String(reason ?? 'crashed'), Number(code ?? 1)),
    hang: () => open().on.hung(),
    unhang: () => open().on.answering(),
    quit: () => quit(),
  }

  function act(told: Told): unknown {
    if (!Object.hasOwn(doings, told.do)) fail(`Nobody knows how to do "${told.do}".`)
    return doings[told.do]?.(told)
  }

  /** Chooses a menu item by the labels on the way to it. */
  function choose(rows: Row[], path: unknown, byKeys: boolean): void {
    const labels = Array.isArray(path) ? path.map(String) : []
    let row: MenuItem = { submenu: rows }
    for (const label of labels) {
      const next = row.submenu?.find((one): one is MenuItem => 'label' in one && one.label === label)
      row = next ?? fail(`There is no "${labels.join(' › ')}" in this menu.`)
    }
    if (labels.length === 0 || row.submenu) fail('Only a row without a menu of its own can be chosen.')
    if (row.disabled) fail(`"${labels.join(' › ')}" can't be chosen now.`)
    if (row.run) row.run(byKeys)
    else if (row.role === 'close') window?.close()
    else if (row.role === 'reload' || row.role === 'forceReload') window?.reload()
    else if (row.role === 'quit') quit()
  }

  return {
    facts: {
      platform: facts.platform,
      arch: facts.arch,
      system: facts.system,
      version: facts.version,
      packaged: facts.packaged,
      shell: { name: 'stand-in', version: '1' },
      code: PKG_ROOT,
      resources: join(PKG_ROOT, 'desktop'),
      program: PROGRAM,
      args,
      updates: { updateFeed: facts.updateFeed, updateTeams: facts.updateTeams },
      delays: facts.delays,
    },
    lockInstance: (onSecond) => lockInstance(args, onSecond),
    setNames() {},
    showAbout() {},
    ready: async () => {},
    onActivate(run) {
      activate = run
    },
    onQuit(run) {
      beforeQuit = run
    },
    quit,
    startChild(program, given, { cwd, env, output }) {
      const child = spawn(process.execPath, [program, ...given], { cwd, env, stdio: ['ignore', 'pipe', 'pipe'] })
      child.stdout.pipe(output, { end: false })
      child.stderr.pipe(output, { end: false })
      return {
        onExit: (run) => void child.on('exit', (code) => run(code ?? 1)),
        stop: () => void child.kill(),
      }
    },
    openWindow(how, on) {
      const closed = () => {
        window = undefined
        on.closed()
      }
      window = openPlayedWindow(facts.window, how, { ...on, closed }, wire, bridge.call)
      lastWindow = window
      return window
    },
    ask: (_over, { kind, message, detail, buttons, default: byDefault, cancel }) =>
      openDialog('dialog', { kind, message, detail, buttons, default: byDefault, cancel }, ({ button }) => {
        const chosen = buttons.indexOf(String(button))
        return chosen < 0 ? fail(`The question has no button "${button}".`) : chosen
      }),
    errorBox: (title, text) => say('errorBox', { title, text }),
    pickFolder: (_over, title, message) =>
      openDialog('folder', { title, message }, ({ path }) => (typeof path === 'string' ? path : null)),
    notify({ title, body, action, close }, on) {
      if (!facts.notifications) return false
      const notice = ++count
      notices.set(notice, on)
      say('notice', { notice, title, body, action, close })
      return true
    },
    setMenu(rows) {
      menu = rows
      say('menu', { rows: rows.map(shown) })
      wire.open()
    },
    makeTray(_icon, _tip, onClick) {
      clickTray = onClick
      return {
        setTitle: (title) => say('tray', { title }),
        popUp(rows) {
          trayRows = rows
          say('trayMenu', { rows: rows.map(shown) })
        },
      }
    },
    setBadge(text) {
      if (facts.platform === 'darwin') say('badge', { text })
    },
    setDockIcon() {},
    openAtLogin: () => facts.openAtLogin,
    setOpenAtLogin(on) {
      facts.openAtLogin = on
      say('login', { on })
    },
    inApplications: () => facts.inApplications,
    moveToApplications: () => say('move'),
    openOutside: (url) => say('open', { url }),
    reveal: (path) => say('reveal', { path }),
    answer: bridge.answer,
    onMessage: bridge.onMessage,
    fetch,
    installer,
    tool: (path, given) => runTool(facts, PROGRAM, path, given),
  }
}

/** Returns a menu row without its function, which can't be written as JSON. */
function shown(row: Row): unknown {
  if ('separator' in row) return row
  const { run: _, submenu, ...rest } = row
  return submenu ? { ...rest, submenu: submenu.map(shown) } : rest
}

function fail(sentence: string): never {
  throw new Error(sentence)
}
