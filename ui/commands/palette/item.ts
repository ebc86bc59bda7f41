import type { Html } from '../../kit/markup/html.ts'

export interface PaletteItem {
  /** One of "c:<change id>", "f:<change id>:<path>", "s:<change id>:<node id>", "t:<table>" and "x:<command id>". */
  id: string
  type: 'change' | 'file' | 'symbol' | 'command'
  glyph: Html | string
  primary: string
  secondary?: string
  /** Additional search terms, which aren't shown. */
  keywords?: string
  /** A word at the end of the row, if there is no `key`. */
  word?: string
  /** A shortcut in the format of `keysHtml`. */
  key?: string
  /** Less likely to be wanted. It is ranked lower and drawn fainter. */
  dim?: boolean
  /** Whether the item can also be opened in the editor, by calling `run` with `alt`. */
  hasAlt?: boolean
  run(alt: boolean): void
}

/** In the order in which Tab selects them. */
export const PALETTE_SCOPES = ['all', 'change', 'file', 'symbol', 'command'] as const

/** The kind of items to search. */
export type PaletteScope = (typeof PALETTE_SCOPES)[number]

/** The source of the palette's items. Called on every key press, so that the items are up to date. */
export interface PaletteProvider {
  items(scope: PaletteScope, query: string): PaletteItem[]
  /** The items to show before the user has typed anything. */
  groups(): { label: string; items: PaletteItem[] }[]
  /** The ids of recently used items, the latest first. */
  recent(): readonly string[]
  /** Called before an item is run. */
  onRun(item: PaletteItem): void
}
