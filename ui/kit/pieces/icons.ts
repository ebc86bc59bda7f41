import { type Html, html, trusted } from '../markup/html.ts'
import { EDGE_LEGEND, type EdgeKind, kindLabels, type NodeKind } from './vocabulary.ts'

/** An icon with a 16×16 view box, in the color of the surrounding text. */
function iconSvg(drawing: string, look = 'fill="none" stroke="currentColor" stroke-width="1.5"'): Html {
  return trusted(
    `<svg class="gl" width="14" height="14" viewBox="0 0 16 16" ${look} stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${drawing}</svg>`,
  )
}

/** A more detailed icon, with a 24×24 view box. */
function largeIconSvg(drawing: string, look = 'fill="none" stroke="currentColor" stroke-width="2"', name = 'gl'): Html {
  return trusted(
    `<svg class="${name}" width="16" height="16" viewBox="0 0 24 24" ${look} stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${drawing}</svg>`,
  )
}

const logo = (drawing: string) => largeIconSvg(drawing, 'fill="currentColor"', 'gl logo')

export const icons = {
  agentClaude: logo(
    '<path d="M11 2h2l.3 7 4.4-5.4 1.5 1.3-4.4 5.5 6.9-1.2.4 2-6.9 1.3 5.9 3.7-1.1 1.7-5.9-3.7 2.3 6.5-1.9.7L12.3 15l-2.6 6.4-1.9-.8 2.6-6.4-6.2 3.1-.9-1.8 6.2-3.1-6.9-.7.2-2 6.9.7-4.9-4.9 1.4-1.4 4.9 4.9z"/>',
  ),
  agentCursor: logo('<path d="M12 1.5 21.5 7v10L12 22.5 2.5 17V7zM5 8l7 4v8l7-12z" fill-rule="evenodd"/>'),
  agentCodex: logo(
    '<path d="M8 3h8l5 5v8l-5 5H8l-5-5V8zm.8 2L5 8.8v6.4L8.8 19h6.4l3.8-3.8V8.8L15.2 5zM8 8l4 4-4 4-1.3-1.3L9.4 12 6.7 9.3zm5 6.2h4.5V16H13z" fill-rule="evenodd"/>',
  ),
  file: iconSvg('<path d="M4 1.75h5L12.5 5.25v9h-8.5zM9 1.75v3.5h3.5"/>'),
  folder: iconSvg('<path d="M1.75 12.75v-9.5h4.5l1.5 2h6.5v7.5z"/>'),
  database: iconSvg(
    '<ellipse cx="8" cy="3.75" rx="5" ry="2"/><path d="M3 3.75v8.5c0 1.1 2.2 2 5 2s5-.9 5-2v-8.5M3 8c0 1.1 2.2 2 5 2s5-.9 5-2"/>',
  ),
  zap: iconSvg('<path d="M9 1.75 3.5 9H8l-1 5.25L12.5 7H8z"/>'),
  globe: iconSvg('<circle cx="8" cy="8" r="6"/><path d="M2 8h12M8 2c4 4 4 8 0 12M8 2c-4 4-4 8 0 12"/>'),
  book: iconSvg(
    '<path d="M8 4C6.5 2.75 4.25 2.5 1.75 2.5v9.75c2.5 0 4.750.25 6.25 1.5 1.5-1.25 3.75-1.5 6.25-1.5V2.5C11.75 2.5 9.5 2.75 8 4zm0 0v9.75"/>',
  ),
  chevronDown: iconSvg('<path d="m4 6 4 4 4-4"/>'),
  chevronRight: iconSvg('<path d="m6 4 4 4-4 4"/>'),
  plus: iconSvg('<path d="M8 3v10M3 8h10"/>'),
  dots: iconSvg(
    '<circle cx="3.25" cy="8" r="1.25"/><circle cx="8" cy="8" r="1.25"/><circle cx="12.75" cy="8" r="1.25"/>',
    'fill="currentColor"',
  ),
  keyboard: iconSvg(
    '<rect x="1.25" y="3.75" width="13.5" height="8.5" rx="1.5"/><path d="M4 6.5h.01M6.7 6.5h.01M9.3 6.5h.01M12 6.5h.01M5 9.5h6"/>',
  ),
  flow: iconSvg('<circle cx="3.75" cy="4" r="2"/><circle cx="12.25" cy="12" r="2"/><path d="M5.75 4H8v8h2.25"/>'),
  rule: iconSvg('<rect x="2.25" y="2.25" width="11.5" height="11.5" rx="2"/><path d="m5.25 8.25 2 2 3.5-4"/>'),
  message: iconSvg('<path d="M2 3h12v8.5H7.5L4.5 14v-2.5H2z"/>'),
  first: iconSvg('<path d="M3.5 2.5h9M8 13.5v-8M4.5 8.75 8 5.25l3.5 3.5"/>'),
  pencil: iconSvg('<path d="m2.5 13.5.75-3.25 7.5-7.5 2.5 2.5-7.5 7.5zM9 4.5 11.5 7"/>'),
  lock: iconSvg('<rect x="3" y="7" width="10" height="7" rx="1.5"/><path d="M5.25 7V4.75a2.75 2.75 0 0 1 5.5 0V7"/>'),
  phone: iconSvg('<rect x="4.5" y="1.75" width="7" height="12.5" rx="1.5"/><path d="M7.25 12h1.5"/>'),
  close: iconSvg('<path d="m4 4 8 8M12 4l-8 8"/>'),
  copy: iconSvg('<rect x="5.25" y="5.25" width="8.5" height="8.5" rx="1.5"/><path d="M3 10.75h-.75v-8.5h8.5V3"/>'),
  gear: largeIconSvg(
    '<circle cx="12" cy="12" r="3"/><path d="M10.2 3h3.6l.6 2.7 1.7 1 2.6-.9 1.8 3.1-2 1.9v2l2 1.9-1.8 3.1-2.6-.9-1.7 1-.6 2.7h-3.6l-.6-2.7-1.7-1-2.6.9-1.8-3.1 2-1.9v-2l-2-1.9 1.8-3.1 2.6.9 1.7-1z"/>',
  ),
  feedback: largeIconSvg('<path d="M4 4h16v13h-8l-5 4v-4H4zM12 7.5v3.5M12 13.8h.01"/>'),
  check: iconSvg('<path d="m3 8.5 3.25 3.25L13 4.75"/>'),
  search: iconSvg('<circle cx="7" cy="7" r="4.5"/><path d="m10.5 10.5 3.25 3.25"/>'),
  refresh: iconSvg('<path d="M13.25 8a5.25 5.25 0 1 1-1.6-3.75L13.25 5.8M13.25 2.5v3.3h-3.3"/>'),
  archive: iconSvg('<path d="M1.75 2.75h12.5v3H1.75zM3 5.75v7.5h10v-7.5M6.5 8.5h3"/>'),
  sidebar: iconSvg('<rect x="1.75" y="2.75" width="12.5" height="10.5" rx="1.5"/><path d="M6 2.75v10.5"/>'),
  fit: iconSvg('<path d="M2.5 6V2.5H6M10 2.5h3.5V6M13.5 10v3.5H10M6 13.5H2.5V10"/>'),
  maximize: iconSvg('<path d="M9.5 2.5h4v4M13.5 2.5 9 7M6.5 13.5h-4v-4M2.5 13.5 7 9"/>'),
  minimize: iconSvg('<path d="M13 7H9V3M9 7l4.5-4.5M3 9h4v4M7 9l-4.5 4.5"/>'),
  external: iconSvg('<path d="M6.5 3H2.75v10.25H13V9.5M9.5 2.5h4v4M13.5 2.5l-6 6"/>'),
} satisfies Record<string, Html>

const KIND_GLYPHS: Record<NodeKind, Html> = {
  entry: iconSvg('<path d="M2 8h7.5M6.5 5l3 3-3 3M13 3v10"/>'),
  ui: iconSvg('<rect x="2" y="3" width="12" height="10" rx="1.5"/><path d="M2 6h12"/>'),
  handler: iconSvg('<path d="M4 4.5h6M2.5 8h11M4 11.5h6"/>'),
  service: iconSvg('<circle cx="8" cy="8" r="5.75"/><circle cx="8" cy="8" r="2.25"/>'),
  data: iconSvg('<path d="m8 2 5.25 3v6L8 14l-5.25-3V5z"/>'),
  table: icons.database,
  ext: icons.globe,
  event: icons.zap,
  file: icons.file,
}

export function kindGlyphSvg(kind: NodeKind): Html {
  return KIND_GLYPHS[kind]
}

/** The icon of a kind of box, on a background in the kind's color. */
export function kindGlyph(kind: NodeKind): Html {
  return html`<span class="kglyph k-${kind}" title="${kindLabels[kind]}">${kindGlyphSvg(kind)}</span>`
}

/** A short line in the style of a connection, for the map's legend. */
export function edgeSampleSvg(kind: EdgeKind): Html {
  const { ink, width, dash } = EDGE_LEGEND.find((line) => line.kind === kind) ?? EDGE_LEGEND.at(-1)!
  return html`<svg class="esample" width="22" height="6" viewBox="0 0 22 6" aria-hidden="true"><path d="M0 3h22" stroke="var(${ink})" stroke-width="${width}" stroke-dasharray="${dash}" stroke-linecap="${kind === 'event' && 'round'}"/></svg>`
}

export type Severity = 'bad' | 'warn' | 'info'

const SEVERITY_LABELS: Record<Severity, string> = {
  bad: 'Breaks a rule',
  warn: 'Drifts from the repo',
  info: 'New pattern',
}

export function severityDot(level: Severity): Html {
  return html`<i class="sev ${level}" role="img" aria-label="${SEVERITY_LABELS[level]}"></i>`
}

/** A dashed circle for something that is still missing or being loaded. `pulse` rotates it. */
export function dashedRing(pulse = false): Html {
  const ring = html`<svg class="${!pulse && 'ring'}" width="10" height="10" viewBox="0 0 10 10" fill="none" stroke="currentColor" aria-hidden="true"><circle cx="5" cy="5" r="4" stroke-dasharray="3.1 3.2"/></svg>`
  // Rotate the box around the SVG, which is cheap. Rotating the SVG itself would lay out the whole page for every
  // frame.
  return pulse ? html`<i class="ring pulse">${ring}</i>` : ring
}

/** The product's logo. It is animated unless it is `still`; `mini` is for the rows of changes. */
export function productMark(size: number, variant?: 'still' | 'mini'): Html {
  const height = Math.round((size * 240) / 168)
  return html`<svg class="pmark${variant && ` ${variant}`}" width="${size}" height="${height}" viewBox="0 0 168 240" fill="none" stroke-linecap="round" aria-hidden="true">
    <path class="pm-line" d="M84 156v40"/><circle class="pm-line" cx="84" cy="84" r="72"/>
    ${variant !== 'still' && html`<path class="pm-sweep" pathLength="100" d="M84 196v-40a72 72 0 1 1 .1 0"/>`}
    <circle class="pm-dot" cx="84" cy="226" r="12"/></svg>`
}
