import { openSettings } from '../aids/settings/settings.ts'
import { openSetup } from '../aids/setup/setup-sheet.ts'
import { setTheme } from '../core/theme.ts'
import { toggleWide } from '../review/map/wide.ts'
import { openReviewForm } from '../shell/changes/review-form.ts'
import { togglePanel, toggleSidebar } from '../shell/layout/start.ts'
import { openFromOutside } from '../shell/notices/notify.ts'
import { toggleKeySheet } from './keys/start.ts'

/** The commands in the desktop app's menus. */
const COMMANDS: Record<string, () => void> = {
  addProject: () => openSetup('project'),
  setup: () => openSetup('project'),
  review: openReviewForm,
  wide: () => toggleWide(),
  sidebar: toggleSidebar,
  panel: togglePanel,
  themeSystem: () => setTheme('system'),
  themeDark: () => setTheme('dark'),
  themeLight: () => setTheme('light'),
}

/** Handles events from the desktop app's menus, tray and notifications. */
export function startWindowEvents(): void {
  listen('open-change', (changeId) => void openFromOutside(changeId))
  listen('shortcuts', () => toggleKeySheet())
  listen('settings', () => openSettings('general'))
  listen('command', (word) => {
    if (Object.hasOwn(COMMANDS, word)) COMMANDS[word]!()
  })
}

function listen(name: string, run: (detail: string) => void): void {
  addEventListener(`quillmap:${name}`, (event) => run(String((event as CustomEvent).detail ?? '')))
}
