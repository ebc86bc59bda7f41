import { expect, onTestFinished, test, vi } from 'vitest'
import { keysHtml, keysText } from './keys.ts'

function useSystem(platform: string): void {
  vi.stubGlobal('navigator', { platform })
  onTestFinished(() => void vi.unstubAllGlobals())
}

test.each([
  ['⌘[ / ⌘]', 'Command [|Command ]'],
  ['j k', 'j|k'],
  ['Esc', 'Esc'],
  ['⇧⌘P', 'Shift Command P'],
  ['⌘-click', 'Command -click'],
  ['← →', 'Left|Right'],
  ['⌘"', 'Command &quot;'],
])('labels the shortcut %s as %s for screen readers', (chord, spoken) => {
  useSystem('MacIntel')
  const { text } = keysHtml(chord)
  expect([...text.matchAll(/aria-label="([^"]*)"/g)].map((box) => box[1]).join('|')).toBe(spoken)
  expect(text.includes('class="kor"')).toBe(chord.includes(' / '))
})

test.each([
  ['⇧⌘P', 'Ctrl+Shift+P'],
  ['⌥⌘↓ / ⌥⌘↑', 'Ctrl+Alt+↓ / Ctrl+Alt+↑'],
  ['⌃⇧Tab', 'Ctrl+Shift+Tab'],
  ['⌘-click', 'Ctrl-click'],
  ['Hold ⌥ to rewrite all (⇧⌘N).', 'Hold Alt to rewrite all (Ctrl+Shift+N).'],
  ['j k', 'j k'],
])('writes %s as %s on Linux', (chord, text) => {
  useSystem('Linux x86_64')
  expect(keysText(chord)).toBe(text)
  expect(keysHtml(chord).text).not.toMatch(/Command|Option/)
})
