/** A note on a page of the agents' browser that waits in the worktree's tray to be sent. */
export interface PageNote {
  /** 6 hexadecimal digits. */
  id: string
  text: string
  /** ISO 8601 in UTC with milliseconds. */
  createdAt: string
  page: PageInfo
  /** The picture of the place, when there is one: an `Image`, like those that comments carry. */
  image?: { hash: string; ext: 'png'; name: 'note.png'; w: number; h: number }
}

/**
 * What a page note points at. The members on an element tell of the one pointed at,
 * or of the smallest one around the selected text or area.
 */
export interface PageInfo {
  kind: 'element' | 'text' | 'area'
  /** The page's address when the note was made. */
  url: string
  viewport: { w: number; h: number }
  /** In lower case. */
  tag?: string
  /** The component that rendered the element. */
  component?: string
  /** The element's CSS selector. */
  selector?: string
  role?: string
  /** The element's accessible text, never a typed value. */
  text?: string
  /** The selected text, on text notes. */
  quote?: string
  /** The element's markup without typed values and secrets. */
  html?: string
  /** Computed styles by name. */
  styles?: Record<string, string>
  /** Where the component is written, relative to the worktree's top folder. */
  file?: string
  line?: number
  /** The change touches that file. */
  changed?: true
  anchor: PageAnchor
  /** The place when the note was made. */
  box: PageBox
}

/** How a note finds its place again after the page moved: by an element, and where the place lies from it. */
export interface PageAnchor {
  /** The browser's own id of the element's node; 0 when unknown. */
  node: number
  /** Finds the element again once its node is gone. */
  selector?: string
  /** From the element's top left corner to the place's. */
  dx: number
  dy: number
  /** The size of the place. */
  w: number
  h: number
}

/** A place on a page, in CSS pixels from the top left corner of what is visible. */
export interface PageBox {
  x: number
  y: number
  w: number
  h: number
}
