/** The command palette. */
export function startPalette(): void {}

export type PaletteScope = 'all' | 'change' | 'file' | 'symbol' | 'command'

/** Opens the palette, or opens it anew. A query stands in its field as if it was typed. */
export function openPalette(_scope: PaletteScope = 'all', _query = ''): void {}

export function closePalette(): void {}

export function paletteOpen(): boolean {
  return false
}
