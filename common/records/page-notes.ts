/** A note on a page in the agents' browser. It is kept with the worktree until the user sends it. */
export interface PageNote {
  /** 6 hexadecimal digits. */
  id: string
  text: string
  /** ISO 8601 in UTC with milliseconds. */
  createdAt: string
  page: PageInfo
  /** An image of the place: a stored `Image`, as on comments. */
  image?: { hash: string; ext: 'png'; name: 'note.png'; w: number; h: number }
}

/**
 * The place that a page note points at. Element properties such as `tag` describe the selected element, or the smallest
 * one that contains the selected text or area.
 */
export interface PageInfo {
  kind: 'element' | 'text' | 'area'
  /** The page's URL when the note was written. */
  url: string
  viewport: { w: number; h: number }
  /** In lower case. */
  tag?: string
  /** The component that rendered the element. */
  component?: string
  selector?: string
  role?: string
  /** The element's accessible text, without anything the user has typed. */
  text?: string
  /** The selected text, if `kind` is "text". */
  quote?: string
  /** The element's markup, without typed values and secrets. */
  html?: string
  /** Computed styles by name. */
  styles?: Record<string, string>
  /** The file that defines the component, relative to the worktree's top folder. */
  file?: string
  line?: number
  /** Whether the change includes that file. */
  changed?: true
  anchor: PageAnchor
  /** The position when the note was written. */
  box: PageBox
}

/** Locates a place even after the page has changed, by its position relative to an element. */
export interface PageAnchor {
  /** The browser's own id of the DOM node; 0 if unknown. */
  node: number
  /** Finds the element if the node no longer exists. */
  selector?: string
  /** The offset from the element's top left corner. */
  dx: number
  dy: number
  /** The size of the place. */
  w: number
  h: number
}

/** A rectangle in CSS pixels, relative to the top left corner of the visible page. */
export interface PageBox {
  x: number
  y: number
  w: number
  h: number
}
