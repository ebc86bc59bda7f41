import { currentRepo } from '../../core/change/changes.ts'
import { pageApi } from '../../core/engine/page-api.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { showPalette, startBox } from './box.ts'
import type { PaletteScope } from './item.ts'
import { paletteProvider } from './provider.ts'

export { closePalette, paletteOpen } from './box.ts'

/** Starts the command palette, which finds changes, files, routes, effects, tables and commands. */
export function startPalette(): void {
  startBox()
  on('click', '#searchBtn', () => openPalette('all'))
}

/** Opens the palette, or reopens it. `query` is handled like typed text. */
export function openPalette(scope: PaletteScope = 'all', query = ''): void {
  if (!pageState.atlas && !exportedPage) void loadAtlas()
  showPalette(paletteProvider, scope, query)
}

/** Loads the codebase's tables, so that the palette can find them. It opens without waiting for them. */
async function loadAtlas(): Promise<void> {
  const repo = currentRepo()
  const atlas = await pageApi.atlas().catch(() => null)
  if (!pageState.atlas && repo === currentRepo()) pageState.atlas = atlas
}
