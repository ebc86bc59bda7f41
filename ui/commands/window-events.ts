import { ports } from '../core/ports.ts'
import { openReviewForm } from '../shell/changes/review-form.ts'
import { togglePanel, toggleSidebar } from '../shell/layout/start.ts'
import { openFromOutside } from '../shell/notices/notify.ts'
import { setTheme } from '../shell/project/theme.ts'
import { toggleKeySheet } from './keys/start.ts'

/** What the desktop app's menus ask for, by the word they send. */
const COMMANDS: Record<string, () => void> = {
  addProject: () => ports.aids.openSetup('project'),
  setup: () => ports.aids.openSetup('project'),
  review: openReviewForm,
  wide: () => ports.review.toggleWide(),
  sidebar: toggleSidebar,
  panel: togglePanel,
  themeSystem: () => setTheme('system'),
  themeDark: () => setTheme('dark'),
  themeLight: () => setTheme('light'),
}

/** Does what the desktop app's menus, tray and notices ask for. */
export function startWindowEvents(): void {
  listen('open-change', (session) => void openFromOutside(session))
  listen('shortcuts', () => toggleKeySheet())
  listen('settings', () => ports.aids.openSettings('general'))
  listen('command', (word) => {
    if (Object.hasOwn(COMMANDS, word)) COMMANDS[word]!()
  })
}

function listen(name: string, run: (detail: string) => void): void {
  addEventListener(`quillmap:${name}`, (event) => run(String((event as CustomEvent).detail ?? '')))
}
