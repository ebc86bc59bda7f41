import { type App, NAME } from './context.ts'
import { takesFeedback } from './mail.ts'
import type { Row } from './shell/shell.ts'
import { updateItem } from './update-dialogs.ts'

const SEPARATOR: Row = { separator: true }

/** Returns the application menu. Items for the page dispatch a window event in it. */
export function menuRows(app: App): Row[] {
  const { window, shell, packaged } = app
  const command = (label: string, name: string, keys?: string): Row => ({
    label,
    keys,
    run: () => window.tell('quillmap:command', name),
  })
  return [
    {
      label: NAME,
      submenu: [
        { label: `About ${NAME}`, run: () => shell.showAbout() },
        updateItem(app),
        SEPARATOR,
        { label: 'Settings…', keys: 'CommandOrControl+,', run: () => window.tell('quillmap:settings') },
        SEPARATOR,
        { label: `Hide ${NAME}`, role: 'hide' },
        { role: 'hideOthers' },
        { role: 'unhide' },
        SEPARATOR,
        { label: `Quit ${NAME}`, keys: 'CommandOrControl+Q', run: () => app.quit() },
      ],
    },
    {
      label: 'File',
      submenu: [
        command('Add project…', 'addProject'),
        command('Review a branch or PR…', 'review', 'Shift+CommandOrControl+N'),
        SEPARATOR,
        { label: 'Close window', role: 'close' },
      ],
    },
    { role: 'editMenu' },
    {
      label: 'View',
      submenu: [
        command('Wide diff', 'wide', 'CommandOrControl+\\'),
        command('Toggle sidebar', 'sidebar', 'CommandOrControl+B'),
        command('Toggle panel', 'panel', 'Alt+CommandOrControl+B'),
        {
          label: 'Theme',
          submenu: [command('System', 'themeSystem'), command('Dark', 'themeDark'), command('Light', 'themeLight')],
        },
        ...(packaged
          ? []
          : // Without Shift, the shortcut refreshes the open change.
            [SEPARATOR, { role: 'reload', keys: 'Shift+CommandOrControl+R' }, { role: 'toggleDevTools' }]),
      ],
    },
    { role: 'windowMenu' },
    {
      label: 'Help',
      role: 'help',
      submenu: [
        { label: 'Keyboard shortcuts', keys: 'CommandOrControl+/', run: () => window.tell('quillmap:shortcuts') },
        SEPARATOR,
        ...(takesFeedback()
          ? [
              {
                label: 'Send feedback…',
                keys: 'Alt+CommandOrControl+F',
                run: (byKeys?: boolean) => window.tell('quillmap:feedback', byKeys ? 'shortcut' : 'menu'),
              },
            ]
          : []),
        { label: 'Save diagnostics…', run: () => void app.saveDiagnostics() },
      ],
    },
  ]
}
