interface Editor {
  /** Starts it, and names it in the settings. */
  command: string
  /** What people call it. The settings offer only editors with a name; of the others, the command can be set by hand. */
  name?: string
  /** Whether it takes a file with its line only after the option `-g`. */
  goto: boolean
}

/** The editors that Quillo knows. When none is chosen, the first one with a name that is installed opens. */
export const EDITORS = [
  { command: 'cursor', name: 'Cursor', goto: true },
  { command: 'code', name: 'VS Code', goto: true },
  { command: 'zed', name: 'Zed', goto: false },
  { command: 'code-insiders', goto: true },
  { command: 'windsurf', goto: true },
  { command: 'codium', goto: true },
  { command: 'vscodium', goto: true },
] as const satisfies readonly Editor[]

/** Those that the settings offer, in their order. */
export const OFFERED_EDITORS = EDITORS.filter((editor) => 'name' in editor)
