import { expect, test } from 'vitest'
import { keysHtml } from './keys.ts'

test.each([
  ['⌘[ / ⌘]', 'Command [|Command ]'],
  ['j k', 'j|k'],
  ['Esc', 'Esc'],
  ['⇧⌘P', 'Shift Command P'],
  ['⌘-click', 'Command -click'],
  ['← →', 'Left|Right'],
  ['⌘"', 'Command &quot;'],
])('labels the shortcut %s as %s for screen readers', (chord, spoken) => {
  const { text } = keysHtml(chord)
  expect([...text.matchAll(/aria-label="([^"]*)"/g)].map((box) => box[1]).join('|')).toBe(spoken)
  expect(text.includes('class="kor"')).toBe(chord.includes(' / '))
})
