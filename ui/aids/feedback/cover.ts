import { onCanvas } from '../../kit/picture.ts'
/** Data URLs of a screenshot: with its text covered, and as it is. */
export interface FeedbackShot {
  hidden: string
  shown: string
}

/** In window coordinates. */
export interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** The areas to hide in a screenshot, and the size of the window. */
export interface Cover {
  texts: Box[]
  media: Box[]
  width: number
  height: number
}

const MOST_TEXTS = 40_000
const MAX_WIDTH = 1600
const MAX_BYTES = 4_400_000
const MEDIA = 'img, video, canvas, iframe, embed, object, webview, picture, image'
const OPEN_FIELDS = ['checkbox', 'radio', 'range', 'color', 'hidden', 'file']

/** Returns undefined unless the boxes overlap by more than half a pixel. */
export function intersect(a: Box, b: Box): Box | undefined {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)]
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0.5 && height > 0.5 ? { x, y, width, height } : undefined
}

/** Finds all visible text and media outside of `skip`. Throws if there is too much text to cover. */
export function redactionBoxes(skip: Element | null): Cover {
  const window: Box = { x: 0, y: 0, width: innerWidth, height: innerHeight }
  const clips = new Map<Element, Box | undefined>()

  /** Returns the area in which the content of an element is visible, if any. */
  function clipOf(el: Element): Box | undefined {
    if (clips.has(el)) return clips.get(el)
    const clip = findClip(el)
    clips.set(el, clip)
    return clip
  }
  function findClip(el: Element): Box | undefined {
    const { display, opacity, position, overflowX, overflowY } = getComputedStyle(el)
    if (el === skip || display === 'none' || opacity === '0') return undefined
    const around = position === 'fixed' || !el.parentElement ? window : clipOf(el.parentElement)
    const isOpen = overflowX === 'visible' && overflowY === 'visible'
    return !around || isOpen ? around : intersect(around, el.getBoundingClientRect())
  }

  const texts: Box[] = []
  const coverText = (box: Box, clip: Box) => {
    const seen = intersect(box, clip)
    if (!seen) return
    // Fail, or a screenshot that claims to hide all text would still show some of it.
    if (texts.length === MOST_TEXTS) throw new Error('There is too much text to cover')
    texts.push(seen)
  }
  const range = document.createRange()
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const node = walker.currentNode as Text
    const parent = node.parentElement
    if (!parent || !/\S/.test(node.data)) continue
    const clip = clipOf(parent)
    if (!clip || getComputedStyle(parent).visibility !== 'visible') continue
    range.selectNodeContents(node)
    const boxes = [...range.getClientRects()]
    if (boxes.length === 0 && parent instanceof SVGElement) boxes.push(parent.getBoundingClientRect())
    for (const box of boxes) coverText(box, clip)
  }
  for (const field of document.querySelectorAll<HTMLInputElement>('input, textarea, select')) {
    const clip = clipOf(field)
    if (!clip || OPEN_FIELDS.includes(field.type) || !(field.value || field.placeholder)) continue
    const { x, y, width, height } = field.getBoundingClientRect()
    coverText({ x: x + 4, y: y + 4, width: width - 8, height: height - 8 }, clip)
  }
  const media = [...document.querySelectorAll(MEDIA)].flatMap((el) => {
    const clip = clipOf(el)
    return (clip && intersect(el.getBoundingClientRect(), clip)) ?? []
  })
  return { texts, media, width: innerWidth, height: innerHeight }
}

/** Creates both versions of a screenshot. Applies all covers, since the page may have changed in between. */
export async function redactShot(picture: string, covers: readonly Cover[]): Promise<FeedbackShot> {
  const context = await onCanvas(picture, MAX_WIDTH)
  const { canvas } = context
  const shown = encode(canvas)

  for (const { media, width } of covers) {
    const factor = canvas.width / width
    context.fillStyle = colorOf('--q-surface-3', '#d9d9d6')
    for (const box of media) context.fillRect(box.x * factor, box.y * factor, box.width * factor, box.height * factor)
  }
  for (const { texts, width } of covers) {
    const factor = canvas.width / width
    context.fillStyle = colorOf('--q-line-2', '#c8c8c4')
    context.beginPath()
    for (const { x, y, width, height } of texts) {
      const size = [width, height].map((length) => Math.max((length + 2) * factor, 2)) as [number, number]
      context.roundRect((x - 1) * factor, (y - 1) * factor, ...size, 2 * factor)
    }
    context.fill()
  }
  return { hidden: encode(canvas), shown }
}

/** Resolves a color token, because a canvas doesn't support `var()`. */
function colorOf(token: string, otherwise: string): string {
  const probe = document.createElement('span')
  probe.style.color = `var(${token}, ${otherwise})`
  document.body.append(probe)
  const { color } = getComputedStyle(probe)
  probe.remove()
  return color
}

function encode(canvas: HTMLCanvasElement): string {
  const png = canvas.toDataURL('image/png')
  return png.length * 0.75 > MAX_BYTES ? canvas.toDataURL('image/jpeg', 0.85) : png
}
