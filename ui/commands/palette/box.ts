import { changeOpen } from '../../core/change/changes.ts'
import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId, byIdOrNew } from '../../kit/markup/elements.ts'
import { boxView, type PaletteBox } from './box-view.ts'
import { PALETTE_SCOPES, type PaletteProvider, type PaletteScope } from './item.ts'
import { rankItems } from './ranking.ts'

const SCOPE_PREFIXES: Record<string, PaletteScope> = { '#': 'change', '/': 'file', '@': 'symbol', '>': 'command' }

interface OpenBox extends PaletteBox {
  provider: PaletteProvider
}

let box: OpenBox | null = null

export const paletteOpen = () => box !== null

export function startBox(): void {
  on('click', '#palette', (veil, { target }) => (target === veil ? closePalette() : 'pass'))
  on('mousedown', '#palette', (_, event) => {
    // Keep the focus in the search field.
    if ((event.target as Element).id !== 'paletteInput') event.preventDefault()
  })
  on('input', '#paletteInput', (field) => takeText(field as HTMLInputElement))
  on('pointermove', '#palette [data-row]', ({ dataset }) => select(Number(dataset.row)))
  on('click', '#palette [data-row]', ({ dataset }, event) => {
    const { metaKey, ctrlKey } = event as MouseEvent
    run(Number(dataset.row), metaKey || ctrlKey)
  })
}

const layer: Layer = {
  el: () => document.getElementById('palette'),
  modal: true,
  keys: takeKey,
  shortcuts: (id) => id.startsWith('palette'),
  close() {
    box = null
    layer.el()?.remove()
  },
}

/** Opens the palette, or reopens it. `query` is handled like typed text, including a scope's prefix. */
export function showPalette(provider: PaletteProvider, scope: PaletteScope, query = ''): void {
  closePalette()
  byIdOrNew('palette', { className: 'sheet' })
  box = { provider, scope, text: '', groups: [], at: 0 }
  fillList(typed(scope, query))
  openLayer(layer)
  byId('paletteInput').focus({ preventScroll: true })
}

/** Closes the palette and discards the typed text. */
export function closePalette(): void {
  closeLayer(layer)
}

/** Updates the results and selects the first one. */
function fillList(change: Partial<Pick<PaletteBox, 'scope' | 'text'>>): void {
  if (!box) return
  const next = { ...box, ...change }
  show({ ...next, groups: groupsFor(next), at: 0 })
}

function groupsFor({ provider, scope, text }: OpenBox): PaletteBox['groups'] {
  const query = text.trim()
  if (query || scope !== 'all') {
    return [{ matches: rankItems(provider.items(scope, query), query, provider.recent()) }]
  }
  return provider
    .groups()
    .filter(({ items }) => items.length > 0)
    .map(({ label, items }) => ({ label, matches: items.map((item) => ({ item, hits: [] })) }))
}

function show(next: OpenBox): void {
  box = next
  draw(byId('palette'), boxView(next))
  document.querySelector('#palette .prow.on')?.scrollIntoView({ block: 'nearest' })
}

/** Returns the scope and query for a typed text. Its first character can select a scope, if none is selected yet. */
function typed(scope: PaletteScope, text: string): Pick<PaletteBox, 'scope' | 'text'> {
  const named = scope === 'all' ? SCOPE_PREFIXES[text.charAt(0)] : undefined
  return named ? { scope: named, text: text.slice(1) } : { scope, text }
}

function takeText(field: HTMLInputElement): void {
  if (!box) return
  const next = typed(box.scope, field.value)
  // Removing only the first character keeps the caret in place.
  if (next.text !== field.value) field.setRangeText('', 0, 1)
  fillList(next)
}

function takeKey(event: KeyboardEvent): boolean {
  // While text is being composed, keys belong to the input method.
  if (event.isComposing) return true
  const action = box && actionFor(box, event)
  if (!action) return false
  event.preventDefault()
  event.stopImmediatePropagation()
  action()
  return true
}

function actionFor({ scope, text, at }: OpenBox, event: KeyboardEvent): (() => void) | undefined {
  const { key, ctrlKey, metaKey, shiftKey } = event
  const control = ctrlKey && !shiftKey ? key.toLowerCase() : ''
  if (key === 'Enter') return () => run(at, metaKey || ctrlKey)
  if (key === 'Tab') return () => fillList({ scope: nextScope(scope, shiftKey ? -1 : 1) })
  if (key === 'Backspace' && !text && scope !== 'all') return () => fillList({ scope: 'all' })
  if (key === 'ArrowDown' || control === 'n') return () => step(1)
  // If a change is open, Ctrl+P searches its files.
  if (key === 'ArrowUp' || (control === 'p' && !changeOpen())) return () => step(-1)
  return undefined
}

function nextScope(scope: PaletteScope, step: 1 | -1): PaletteScope {
  return PALETTE_SCOPES.at((PALETTE_SCOPES.indexOf(scope) + step) % PALETTE_SCOPES.length)!
}

const matches = () => box?.groups.flatMap((group) => group.matches) ?? []

function step(by: 1 | -1): void {
  const { length } = matches()
  if (box && length > 0) select((box.at + by + length) % length)
}

function select(at: number): void {
  if (box && at !== box.at) show({ ...box, at })
}

function run(at: number, alt: boolean): void {
  const item = matches()[at]?.item
  if (!box || !item) return
  const { provider } = box
  closePalette()
  provider.onRun(item)
  item.run(alt)
}
