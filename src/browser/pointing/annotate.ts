import { setTimeout as wait } from 'node:timers/promises'
import { boxAround, cleanBox, cleanPage } from '../../../common/page-info.ts'
import type { AnnotateReplies, CaptureResult, HoverHit, TextHit } from '../../../common/records/browser.ts'
import type { PageAnchor, PageBox } from '../../../common/records/page-notes.ts'
import { evaluate } from '../view/evaluate.ts'
import type { WatchedTab } from '../view/watched-tab.ts'
import { describe, elementBy, holderOf, type Known, tagOf, textRange, viewportOf } from './annotate-page.ts'
import { readFiber, type Sources } from './component.ts'
import { boxOf, callOn, findNode, nodeAt, scrollOf, withObject } from './nodes.ts'

/** Start and end of a drag across text. */
export interface TextEnds {
  x0: number
  y0: number
  x1: number
  y1: number
}

/** The place that the user selected for a note. */
export type CaptureRequest =
  { kind: 'element'; x: number; y: number } | ({ kind: 'area' } & PageBox) | ({ kind: 'text' } & TextEnds)

const KNOWN: Known = {
  sensitive: '^(?:value|checked|defaultvalue|srcdoc)$|token|secret|passw|auth|session|csrf|api.?key',
  roles: {
    a: 'link',
    button: 'button',
    input: 'textbox',
    textarea: 'textbox',
    select: 'combobox',
    img: 'img',
    nav: 'navigation',
    main: 'main',
    header: 'banner',
    footer: 'contentinfo',
    form: 'form',
    ul: 'list',
    ol: 'list',
    li: 'listitem',
    h1: 'heading',
    h2: 'heading',
    h3: 'heading',
    h4: 'heading',
    table: 'table',
    dialog: 'dialog',
  },
  styles: [
    'display',
    'position',
    'width',
    'height',
    'color',
    'backgroundColor',
    'fontFamily',
    'fontSize',
    'fontWeight',
    'lineHeight',
    'padding',
    'margin',
    'gap',
    'border',
    'borderRadius',
  ],
}

const MOST_QUOTE = 500
const MOST_PLACES = 100
/** Margin around a place in its picture, in CSS pixels. */
const AROUND = 32
/** How long to wait for a source map under the pointer. After that, the file isn't shown. */
const HOVER_MS = 150

export async function elementAt(watched: WatchedTab, x: number, y: number, sources: Sources): Promise<HoverHit | null> {
  const node = await nodeAt(watched, x, y)
  if (!node) return null
  const readOn = async (object: string) => {
    const soon = wait(HOVER_MS, undefined, { ref: false })
    const [tag = '', written] = await Promise.all([
      callOn(watched, object, tagOf),
      readFiber(watched, object, sources, soon),
    ])
    return { tag, component: written.component, file: written.file }
  }
  const [box, read] = await Promise.all([boxOf(watched, node), withObject(watched, node, readOn)])
  return box ? { node, box, tag: '', ...read } : null
}

export async function textBetween(watched: WatchedTab, { x0, y0, x1, y1 }: TextEnds): Promise<TextHit | null> {
  const found = await evaluate(watched, textRange, x0, y0, x1, y1)
  return found ? { quote: found.quote.slice(0, MOST_QUOTE), rects: found.rects.map(cleanBox) } : null
}

/** Returns everything that a note stores about a place, including a picture. Null if it isn't visible. */
export async function capture(
  watched: WatchedTab,
  asked: CaptureRequest,
  sources: Sources,
): Promise<CaptureResult | null> {
  const text = asked.kind === 'text' ? await textBetween(watched, asked) : undefined
  const place =
    asked.kind === 'element'
      ? await placeOf(watched, await nodeAt(watched, asked.x, asked.y))
      : await placeAround(watched, asked.kind === 'area' ? [cleanBox(asked)] : (text?.rects ?? []))
  if (!place) return null
  const { node, box } = place
  nodesOf(watched).add(node)
  const describeIn = (world?: number) =>
    withObject(watched, node, (object) => callOn(watched, object, describe, KNOWN), world)
  const [viewport, described, written, holder = box] = await Promise.all([
    evaluate(watched, viewportOf),
    watched.isolated().then(describeIn),
    withObject(watched, node, (object) => readFiber(watched, object, sources)),
    boxOf(watched, node),
  ])
  // The isolated context can't access the documents of inner frames.
  const description = described ?? (await describeIn())
  const shown = viewport && description && (await cropOf(watched, box, viewport))
  if (!shown) return null
  // In the main document, a selector from an inner frame would match another element.
  const selector = described?.isInMainDocument ? described.selector : undefined
  const page = cleanPage({
    ...description,
    ...written,
    kind: asked.kind,
    url: watched.state.url,
    viewport,
    quote: text?.quote,
    anchor: { node, selector, dx: box.x - holder.x, dy: box.y - holder.y, w: box.w, h: box.h },
    box,
  })
  return page && { page, ...shown, rects: text?.rects ?? [] }
}

/** Ids of known nodes, by document: in another one, the same ids mean other nodes. */
const nodesMet = new WeakMap<object, Set<number>>()

function nodesOf({ document }: WatchedTab): Set<number> {
  const nodes = nodesMet.get(document) ?? new Set()
  nodesMet.set(document, nodes)
  return nodes
}

/** Returns the current places of notes, or null for those that are gone. */
export async function locate(
  watched: WatchedTab,
  anchors: Readonly<Record<string, PageAnchor>>,
): Promise<AnnotateReplies['locate']['at']> {
  const places = Object.entries(anchors)
    .slice(0, MOST_PLACES)
    .map(async ([key, { node, selector, dx, dy, w, h }]) => {
      const met = nodesOf(watched)
      const holder =
        (!selector || met.has(node) ? await placeOf(watched, node) : undefined) ??
        (selector && (await placeOf(watched, await findNode(watched, elementBy, selector))))
      if (holder) met.add(holder.node)
      return [key, holder ? { node: holder.node, box: { x: holder.box.x + dx, y: holder.box.y + dy, w, h } } : null]
    })
  return Object.fromEntries(await Promise.all(places))
}

interface Place {
  node: number
  box: PageBox
}

async function placeOf(watched: WatchedTab, node: number | undefined): Promise<Place | undefined> {
  const box = node && (await boxOf(watched, node))
  return box ? { node, box } : undefined
}

/** Returns the smallest element around an area, or around the lines of a text. */
async function placeAround(watched: WatchedTab, boxes: readonly PageBox[]): Promise<Place | undefined> {
  const box = boxAround(boxes)
  const node = box && (await findNode(watched, holderOf, box))
  return node ? { node, box } : undefined
}

/** Returns a picture of a place and its surroundings, as far as they are visible. */
async function cropOf(
  watched: WatchedTab,
  { x, y, w, h }: PageBox,
  viewport: { w: number; h: number },
): Promise<Pick<CaptureResult, 'crop' | 'clip'> | undefined> {
  const [left, top] = [Math.max(0, x - AROUND), Math.max(0, y - AROUND)]
  const width = Math.min(viewport.w, x + w + AROUND) - left
  const height = Math.min(viewport.h, y + h + AROUND) - top
  if (width < 1 || height < 1) return undefined
  const scroll = await scrollOf(watched)
  const clip = { x: left + scroll.x, y: top + scroll.y, width, height, scale: 1 }
  const crop = await watched.picture(clip)
  return crop === undefined ? undefined : { crop, clip: { x: left, y: top, w: width, h: height } }
}
