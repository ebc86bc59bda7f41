/** Something that Escape closes, in the page's own order. */
export interface Closable {
  isOpen(): boolean
  close(): void
}
