/** Something that the palette can do. */
export interface Command {
  id: string
  label: string
  /** A chord, only shown. */
  key?: string
  keywords?: string
  /** Offered only while it holds. */
  when?: boolean
  run(): void
}
