import { join } from 'node:path'
import {
  app,
  autoUpdater,
  BrowserWindow,
  dialog,
  ipcMain,
  Menu,
  type MenuItemConstructorOptions,
  Notification,
  nativeImage,
  net,
  shell as system,
  Tray,
  utilityProcess,
} from 'electron'
import { runProgram } from '../../src/base/programs/programs.ts'
import { PKG_ROOT } from '../../src/base/state/home.ts'
import { readJson } from '../../src/base/state/json-file.ts'
import type { Row, Shell, ShellWindow, UpdateConfig, WindowEvents, WindowOptions } from './shell.ts'

/** The implementation with Electron. It contains no logic of its own, since tests replace it. */
export function createElectronShell(): Shell {
  const windows = new WeakMap<ShellWindow, BrowserWindow>()
  const attachedTo = (over: ShellWindow | undefined) => over && windows.get(over)
  app.on('window-all-closed', () => {
    // Without this listener, Electron would quit. The app stays in the menu bar.
  })

  return {
    facts: {
      platform: process.platform,
      arch: process.arch,
      system: process.getSystemVersion(),
      version: app.getVersion(),
      packaged: app.isPackaged,
      shell: { name: 'electron', version: process.versions.electron },
      code: app.getAppPath(),
      resources: process.resourcesPath,
      program: app.getPath('exe'),
      args: process.argv,
      updates: readJson<{ quillo?: UpdateConfig }>(join(PKG_ROOT, 'package.json'), {}).quillo ?? {},
      delays: {},
    },
    async lockInstance(onSecond) {
      app.on('second-instance', (_event, args) => onSecond(args))
      return app.requestSingleInstanceLock()
    },
    setNames(internal, shown) {
      app.setName(internal)
      app.setAboutPanelOptions({ applicationName: shown })
    },
    showAbout: () => app.showAboutPanel(),
    ready: () => app.whenReady(),
    onActivate: (run) => void app.on('activate', run),
    onQuit(run) {
      app.on('before-quit', (event) => {
        const held = run()
        if (!held) return
        event.preventDefault()
        const again = () => app.quit()
        held.then(again, again)
      })
    },
    quit: () => app.quit(),
    startChild(program, args, { name, cwd, env, output }) {
      const child = utilityProcess.fork(program, args, { serviceName: name, cwd, env, stdio: 'pipe' })
      child.stdout?.pipe(output, { end: false })
      child.stderr?.pipe(output, { end: false })
      return { onExit: (run) => void child.on('exit', run), stop: () => void child.kill() }
    },
    openWindow(how, on) {
      const [window, own] = openWindow(how, on)
      windows.set(window, own)
      return window
    },
    async ask(over, { kind, message, detail, buttons, default: defaultId, cancel: cancelId }) {
      const question = { type: kind, message, detail, buttons, defaultId, cancelId }
      const own = attachedTo(over)
      const { response } = await (own ? dialog.showMessageBox(own, question) : dialog.showMessageBox(question))
      return response
    },
    errorBox: (title, text) => dialog.showErrorBox(title, text),
    async pickFolder(over, title, message) {
      const how: Electron.OpenDialogOptions = { title, message, properties: ['openDirectory'] }
      const own = attachedTo(over)
      const { filePaths } = await (own ? dialog.showOpenDialog(own, how) : dialog.showOpenDialog(how))
      return filePaths[0] ?? null
    },
    notify({ title, body, action, close }, on) {
      if (!Notification.isSupported()) return false
      const actions = action ? [{ type: 'button' as const, text: action }] : []
      const notification = new Notification({ title, body, actions, closeButtonText: close })
      notification.on('click', on.click)
      notification.on('action', () => on.action?.())
      notification.show()
      return true
    },
    setMenu: (rows) => Menu.setApplicationMenu(Menu.buildFromTemplate(rows.map(menuItem))),
    makeTray(icon, tip, onClick) {
      const image = nativeImage.createFromPath(icon)
      const tray = new Tray(image)
      tray.setToolTip(tip)
      tray.on('click', onClick)
      tray.on('right-click', onClick)
      return {
        setTitle: (text) => tray.setTitle(text),
        popUp: (rows) => tray.popUpContextMenu(Menu.buildFromTemplate(rows.map(menuItem))),
      }
    },
    setBadge: (text) => app.dock?.setBadge(text),
    setDockIcon: (file) => app.dock?.setIcon(file),
    openAtLogin: () => app.getLoginItemSettings().openAtLogin,
    setOpenAtLogin: (openAtLogin) => app.setLoginItemSettings({ openAtLogin }),
    inApplications: () => app.isInApplicationsFolder(),
    moveToApplications: () => void app.moveToApplicationsFolder(),
    openOutside: (url) => void system.openExternal(url),
    reveal: (path) => system.showItemInFolder(path),
    answer: (channel, run) => ipcMain.handle(channel, (event, argument) => run(event.senderFrame?.url ?? '', argument)),
    onMessage: (channel, run) =>
      void ipcMain.on(channel, (event, argument) => run(event.senderFrame?.url ?? '', argument)),
    fetch: (input, init) => net.fetch(input as string, init as RequestInit) as Promise<Response>,
    installer: {
      feed: (url) => autoUpdater.setFeedURL({ url, serverType: 'json' }),
      check: () => autoUpdater.checkForUpdates(),
      restart: () => autoUpdater.quitAndInstall(),
      on(events) {
        const heard = {
          'update-downloaded': () => events.downloaded?.(),
          'update-not-available': () => events.none?.(),
          error: (error: Error) => events.error?.(error.message),
          'before-quit-for-update': () => events.quitting?.(),
        }
        const listeners = Object.entries(heard) as [string, () => void][]
        const emitter: NodeJS.EventEmitter = autoUpdater
        for (const [name, run] of listeners) emitter.on(name, run)
        return () => {
          for (const [name, run] of listeners) emitter.off(name, run)
        }
      },
    },
    async tool(path, args) {
      const { code, stdout, stderr, reason } = await runProgram(path, args)
      return { status: code ?? 1, out: stdout, err: stderr || reason }
    },
  }
}

function openWindow(how: WindowOptions, on: WindowEvents): [ShellWindow, BrowserWindow] {
  const { title, icon, width, height, minWidth, minHeight, background, buttons } = how
  const own = new BrowserWindow({
    title,
    icon,
    width,
    height,
    minWidth,
    minHeight,
    backgroundColor: background,
    titleBarStyle: 'hiddenInset',
    trafficLightPosition: buttons,
    show: false,
    webPreferences: { preload: join(PKG_ROOT, 'desktop/dist/bridge.cjs'), sandbox: true, contextIsolation: true },
  })
  const page = own.webContents
  own.once('ready-to-show', () => own.show())
  own.on('close', (event) => {
    if (!on.close()) event.preventDefault()
  })
  own.on('closed', () => on.closed())
  page.on('will-navigate', (event) => {
    if (!on.navigate(event.url)) event.preventDefault()
  })
  page.setWindowOpenHandler(({ url }) => ({ action: on.newWindow(url) ? 'allow' : 'deny' }))
  page.on('did-fail-load', (_event, code, _text, _url, isMainFrame) => {
    // The load was aborted, since another one has replaced it.
    const REPLACED = -3
    if (isMainFrame && code !== REPLACED) on.loadFailed()
  })
  page.on('render-process-gone', (_event, { reason, exitCode }) => on.pageGone(reason, exitCode))
  own.on('unresponsive', () => on.hung())
  own.on('responsive', () => on.answering())

  const window: ShellWindow = {
    get minimized() {
      return own.isMinimized()
    },
    get focused() {
      return own.isFocused()
    },
    get crashed() {
      return page.isCrashed()
    },
    // `did-fail-load` reports errors.
    load: (url) => void own.loadURL(url).catch(() => {}),
    reload: () => page.reload(),
    show: () => own.show(),
    focus: () => own.focus(),
    restore: () => own.restore(),
    close: () => own.close(),
    killPage: () => page.forcefullyCrashRenderer(),
    async capture() {
      const image = await page.capturePage()
      return image.isEmpty() ? null : image.toDataURL()
    },
    dispatch(event, detail) {
      const [name, value] = [event, detail].map((text) => JSON.stringify(text))
      // Waits until the page has loaded.
      void page.executeJavaScript(`void dispatchEvent(new CustomEvent(${name}, { detail: ${value} }))`)
    },
    push: (channel, value) => page.send(channel, value),
  }
  return [window, own]
}

function menuItem(row: Row): MenuItemConstructorOptions {
  if ('separator' in row) return { type: 'separator' }
  const { label, keys, role, disabled, checked, submenu, run } = row
  return {
    label,
    accelerator: keys,
    role: role as MenuItemConstructorOptions['role'],
    enabled: !disabled,
    ...(checked !== undefined && { type: 'checkbox' as const, checked }),
    submenu: submenu?.map(menuItem),
    click: run && ((_item, _window, event) => run(event.triggeredByAccelerator === true)),
  }
}
