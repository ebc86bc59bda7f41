/** Something that Escape closes, in the order defined by the page. */
export interface Closable {
  isOpen(): boolean
  close(): void
}
