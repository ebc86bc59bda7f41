export interface Command {
  id: string
  label: string
  /** The shortcut to show. It has no effect. */
  key?: string
  keywords?: string
  /** Whether the command is available. Default: true. */
  when?: boolean
  run(): void
}
