interface Editor {
  /** The command that starts it, which also identifies it in the settings. */
  command: string
  /** The display name. Editors without one aren't offered, but their command can be set by hand. */
  name?: string
  /** Whether opening a file at a line requires the option `-g`. */
  goto: boolean
}

/** The supported editors. By default, the first installed one that has a name is used. */
export const EDITORS = [
  { command: 'cursor', name: 'Cursor', goto: true },
  { command: 'code', name: 'VS Code', goto: true },
  { command: 'zed', name: 'Zed', goto: false },
  { command: 'code-insiders', goto: true },
  { command: 'windsurf', goto: true },
  { command: 'codium', goto: true },
  { command: 'vscodium', goto: true },
] as const satisfies readonly Editor[]

export const OFFERED_EDITORS = EDITORS.filter((editor) => 'name' in editor)
