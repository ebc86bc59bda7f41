/** The Files tree, and how it shares the sidebar with the changes. */
export function startFiles(): void {}

/** The list or the tree itself has the focus; its rows never do. */
export const listFocused = () => document.activeElement?.id === 'sessions'
export const treeFocused = () => document.activeElement?.id === 'ftree'

/** Unfolds the Changes list and gives it the focus, with the cursor on the open change at first. */
export function focusList(): void {}

/** The same for the Files tree, with the cursor on the selected file at first. */
export function focusTree(): void {}

/** Moves the list's cursor with j, k, ArrowDown and ArrowUp; Enter opens what it is on. */
export function moveListCursor(_key: string): void {}

/** The same in the tree, where ArrowLeft and ArrowRight also fold and unfold. */
export function moveTreeCursor(_key: string): void {}

/** Opens the next (1) or previous (-1) change of the list, or of those that need the person. */
export function cycleChanges(_step: 1 | -1, _needingYou: boolean): void {}

/** The changed file that a key marks viewed: the tree's cursor while the tree has the focus, else the selected one. */
export function viewedTarget(): string | null {
  return null
}
