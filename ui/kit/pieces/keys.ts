import { esc, type Html, html, trusted } from '../markup/html.ts'

/** Symbols that are drawn as icons, with their names for screen readers. */
const KEY_GLYPHS: Record<string, { spoken: string; drawing: string }> = {
  '⌘': {
    spoken: 'Command',
    drawing:
      '<path d="M9 9h6v6H9zM9 9V6a3 3 0 1 0-3 3zM15 9h3a3 3 0 1 0-3-3zM15 15v3a3 3 0 1 0 3-3zM9 15H6a3 3 0 1 0 3 3z"/>',
  },
  '⌥': { spoken: 'Option', drawing: '<path d="M3 5h5l8 14h5M14 5h7"/>' },
  '⇧': { spoken: 'Shift', drawing: '<path d="M12 3 3.5 12H8v8h8v-8h4.5z"/>' },
  '⌃': { spoken: 'Control', drawing: '<path d="m5 14 7-7 7 7"/>' },
  '↵': { spoken: 'Return', drawing: '<path d="M20 5v8H5M10 8l-5 5 5 5"/>' },
  '⌫': { spoken: 'Delete', drawing: '<path d="M9 5h12v14H9l-7-7zM12 9l6 6M18 9l-6 6"/>' },
  '↑': { spoken: 'Up', drawing: '<path d="M12 20V4M5 11l7-7 7 7"/>' },
  '↓': { spoken: 'Down', drawing: '<path d="M12 4v16M5 13l7 7 7-7"/>' },
  '←': { spoken: 'Left', drawing: '<path d="M20 12H4M11 5l-7 7 7 7"/>' },
  '→': { spoken: 'Right', drawing: '<path d="M4 12h16M13 5l7 7-7 7"/>' },
}

function keyGlyphSvg(drawing: string): string {
  return `<svg class="kg" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2.25" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${drawing}</svg>`
}

/** On other systems, Ctrl replaces ⌘. */
export const isMac = () => /Mac|iPhone|iPad/.test(globalThis.navigator?.platform)

/** The modifiers on other systems, in the order in which they are written. */
const MODIFIERS = { '⌃': 'Ctrl', '⌘': 'Ctrl', '⌥': 'Alt', '⇧': 'Shift' }

/** Returns a text with its shortcuts as the user's system writes them: "⇧⌘P" on a Mac, "Ctrl+Shift+P" elsewhere. */
export function keysText(text: string): string {
  if (isMac()) return text
  return text.replace(/([⌃⌘⌥⇧]+)(?=(-?[^\s.)])?)/g, (_, symbols: string, next = '-') => {
    const names = Object.entries(MODIFIERS).flatMap(([symbol, name]) => (symbols.includes(symbol) ? name : []))
    return [...new Set(names)].join('+') + (next.startsWith('-') ? '' : '+')
  })
}

/** How sentences refer to the machine that Quillo runs on. */
export const thisMachine = () => (isMac() ? 'this Mac' : 'this computer')

/** The keys of a shortcut, written as in the shortcut table: "⇧⌘P", "j k", "⌘[ / ⌘]". */
export function keysHtml(chord: string): Html {
  const parts = keysText(chord)
    .split(/( \/ | )/)
    .filter(Boolean)
  return html`${parts.map((part) => {
    if (part === ' ') return ' '
    return part === ' / ' ? html`<span class="kor">/</span>` : keyHtml(part)
  })}`
}

function keyHtml(key: string): Html {
  const spoken: string[] = []
  let pieces = ''
  let text = ''
  const endText = () => {
    if (text) {
      pieces += `<span class="kt">${esc(text)}</span>`
      spoken.push(text)
    }
    text = ''
  }
  for (const character of key) {
    const glyph = KEY_GLYPHS[character]
    if (!glyph) {
      text += character
      continue
    }
    endText()
    spoken.push(glyph.spoken)
    pieces += keyGlyphSvg(glyph.drawing)
  }
  endText()
  return html`<span class="kbd" role="img" aria-label="${spoken.join(' ')}">${trusted(pieces)}</span>`
}
