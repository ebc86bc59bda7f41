import { currentRepo } from '../../core/change/changes.ts'
import { pageApi } from '../../core/engine/page-api.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { showPalette, startBox } from './box.ts'
import type { PaletteScope } from './item.ts'
import { paletteProvider } from './provider.ts'

export { closePalette, paletteOpen } from './box.ts'

/** The command palette: one field that finds changes, files, symbols and commands. */
export function startPalette(): void {
  startBox()
  on('click', '#searchBtn', () => openPalette('all'))
}

/** Opens the palette, or opens it anew. A query stands in its field as if it was typed. */
export function openPalette(scope: PaletteScope = 'all', query = ''): void {
  if (!pageState.atlas && !exportedPage) void loadAtlas()
  showPalette(paletteProvider, scope, query)
}

/** So that the tables of the whole codebase can be found too. Nobody waits for it. */
async function loadAtlas(): Promise<void> {
  const repo = currentRepo()
  const atlas = await pageApi.atlas().catch(() => null)
  if (!pageState.atlas && repo === currentRepo()) pageState.atlas = atlas
}
