/** A row of the shortcut sheet. `context` may contain keys in square brackets. */
export type KeyRow = readonly [keys: string, label: string, context?: string]

export interface KeyGroup {
  name: string
  rows: readonly KeyRow[]
}

/** The most important shortcuts, with descriptions for the shortcut sheet. */
export const KEY_SHEET_GROUPS: readonly KeyGroup[] = [
  {
    name: 'Essentials',
    rows: [
      ['⌘K', 'Search or run a command'],
      ['⌘P', 'Go to a file', 'in this change'],
      ['?', 'Keyboard shortcuts'],
      ['Esc', 'Step back', 'closes what’s open first'],
      ['⌘[ / ⌘]', 'Back / forward', 'where you’ve been'],
      ['⌘,', 'Settings'],
    ],
  },
  {
    name: 'Navigate',
    rows: [
      ['⌃Tab / ⌃⇧Tab', 'Next / previous change that needs you'],
      ['⌥⌘↓ / ⌥⌘↑', 'Next / previous change'],
      ['] / [', 'Next / previous file to review', 'marks this one viewed'],
      ['⇧⌘N', 'Review a branch or PR'],
      ['⌘R', 'Refresh this change'],
    ],
  },
  {
    name: 'Diff',
    rows: [
      ['j / k', 'Next / previous line', 'also lists, tree, timeline'],
      ['⌥↓ / ⌥↑', 'Next / previous changed area'],
      ['s', 'Select the cursor line', 'then [⇧J] [⇧K] for more'],
      ['⇧J / ⇧K', 'Extend the selection'],
      ['x', 'Show hidden lines', 'the nearest folded block'],
      ['⌘F', 'Find', 'the panel, or the Codebase page'],
      ['⌘-click', 'Go to definition'],
    ],
  },
  {
    name: 'Ask & review',
    rows: [
      ['y', 'Why?', 'the selection, or the area at the cursor'],
      ['a', 'Ask the agent', 'a question or a change'],
      ['⌘↵', 'Send'],
      ['⌥⌘↵', 'Send the other way', 'queue, or send now'],
      ['r', 'Reply', 'on a conversation'],
      ['e', 'Resolve or reopen', 'on a conversation'],
      ['n / ⇧N', 'Next / previous issue or comment', 'across files'],
      ['v', 'Mark the file viewed'],
    ],
  },
  {
    name: 'Files & tree',
    rows: [
      ['⌘1 / ⌘2', 'Focus Changes / Files'],
      ['← / →', 'Fold / unfold a folder', 'in the tree'],
      ['e', 'Archive or restore', 'in the Changes list'],
      ['u', 'Changed files only', 'on the map'],
    ],
  },
  {
    name: 'Map',
    rows: [
      ['⌘3', 'Focus the map'],
      ['← → ↑ ↓', 'Move along the flow', 'with the map focused'],
      ['↵', 'Open in the panel', 'with the map focused'],
      ['⇧1', 'Fit the map'],
      ['= / -', 'Zoom in / out'],
      ['m', 'Minimap'],
    ],
  },
  {
    name: 'Walkthrough',
    rows: [
      ['w', 'Open or resume the walkthrough'],
      ['→ / Space', 'Next step'],
      ['← / ⇧Space', 'Previous step'],
      ['] / [', 'Next / previous file', 'in the walk'],
      ['Home / End', 'Intro / end'],
      ['a', 'Ask about this step'],
    ],
  },
  {
    name: 'Panels',
    rows: [
      ['⌘4', 'Focus the panel'],
      ['⌥⌘1–3', 'Switch panel tabs'],
      ['⌘J', 'Message the agent'],
      ['i', 'More about this', 'the strip above the map'],
      ['⇧I', 'Collapse the strip'],
      ['⌘B / ⌥⌘B', 'Sidebar / panel'],
      ['⌘\\', 'Full screen'],
    ],
  },
]

/** Labels of shortcuts that don't work in a saved page. */
const NEEDS_ENGINE = new Set([
  'Settings',
  'Review a branch or PR',
  'Refresh this change',
  'Why?',
  'Go to definition',
  'Send the other way',
  'Message the agent',
])

export function savedPageGroups(): KeyGroup[] {
  return KEY_SHEET_GROUPS.filter(({ name }) => name !== 'Walkthrough').map(({ name, rows }) => ({
    name,
    rows: rows.filter(([, label]) => !NEEDS_ENGINE.has(label)),
  }))
}
