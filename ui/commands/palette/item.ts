import type { Html } from '../../kit/markup/html.ts'

/** One row of the palette. */
export interface PaletteItem {
  /**
   * "c:" and a change's id; "f:", the open change's id, ":" and a path; "s:", that id, ":" and a node's; "t:" and a
   * table's name; "x:" and a command's id.
   */
  id: string
  type: 'change' | 'file' | 'symbol' | 'command'
  /** An icon, or a character. */
  glyph: Html | string
  primary: string
  secondary?: string
  /** Words that find it and are never shown. */
  keywords?: string
  /** Stands at the row's end where there is no key. */
  word?: string
  /** A chord, as `keysHtml` takes it. */
  key?: string
  /** Less likely to be meant: it comes later and is drawn faint. */
  dim?: boolean
  /** It can also be opened in the editor, which `run` is told with `alt`. */
  hasAlt?: boolean
  run(alt: boolean): void
}

/** In the order of the Tab key. */
export const PALETTE_SCOPES = ['all', 'change', 'file', 'symbol', 'command'] as const

/** What the palette looks among. */
export type PaletteScope = (typeof PALETTE_SCOPES)[number]

/** Where the palette has its rows from. It asks again at each key, so that they are those of the moment. */
export interface PaletteProvider {
  items(scope: PaletteScope, query: string): PaletteItem[]
  /** What is offered before anything was typed. */
  groups(): { label: string; items: PaletteItem[] }[]
  /** The ids of the items used last, the newest first. */
  recent(): readonly string[]
  /** Called before an item is run. */
  onRun(item: PaletteItem): void
}
