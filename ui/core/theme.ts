import { changeOpen } from './change/changes.ts'
import { redraw } from './state/redraw.ts'
import { type Theme, themeState } from './state/state.ts'
import { readText, writeText } from './state/storage.ts'

const KEY = 'quillmap-theme'

/** Applies the stored theme. */
export function startTheme(): void {
  const stored = readText(KEY)
  showTheme(stored === 'dark' || stored === 'light' ? stored : 'system')
}

export function setTheme(theme: Theme): void {
  showTheme(theme)
  writeText(KEY, theme)
  if (changeOpen()) redraw('map')
}

function showTheme(theme: Theme): void {
  themeState.theme = theme
  const { dataset } = document.documentElement
  if (theme === 'system') delete dataset.theme
  else dataset.theme = theme
}
