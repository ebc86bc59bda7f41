import { isMac, keysText } from '../../kit/pieces/keys.ts'
import type { KeyGroup, KeyRow } from './key-sheet-groups.ts'

/** Names of keys that the user may search for. */
const KEY_ALIASES: Record<string, string> = {
  cmd: '⌘',
  command: '⌘',
  shift: '⇧',
  option: '⌥',
  opt: '⌥',
  alt: '⌥',
  enter: '↵',
  return: '↵',
  up: '↑',
  down: '↓',
  left: '←',
  right: '→',
  space: 'Space',
  escape: 'Esc',
}

/** Puts the essentials first, then the group named `first`. */
export function orderGroups(groups: readonly KeyGroup[], first: string | undefined): KeyGroup[] {
  const [essentials, ...others] = groups
  const rank = (group: KeyGroup) => (group.name === first ? 0 : 1)
  return [essentials!, ...others.sort((a, b) => rank(a) - rank(b))]
}

/** Returns the rows that contain all words of a text, with the names of their groups. */
export function matchingRows(groups: readonly KeyGroup[], text: string): { group: string; row: KeyRow }[] {
  // Elsewhere, the rows contain "Ctrl" for both ⌃ and ⌘.
  const aliases: Record<string, string> = {
    ...KEY_ALIASES,
    ...(isMac() ? { ctrl: '⌃', control: '⌃' } : { control: 'Ctrl' }),
  }
  const words = text
    .toLowerCase()
    .split(/\s+/)
    .map((word) => (Object.hasOwn(aliases, word) ? aliases[word]!.toLowerCase() : word))
  return groups.flatMap(({ name, rows }) =>
    rows
      .filter(([keys, label, context = '']) => {
        const all = [label, context, keys, keysText(keys), name].join(' ').toLowerCase()
        return words.every((word) => all.includes(word))
      })
      .map((row) => ({ group: name, row })),
  )
}
