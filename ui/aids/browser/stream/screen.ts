import type { StreamPacket, TabState } from '../../../../common/records/browser.ts'
import type { PageBox } from '../../../../common/records/page-notes.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { oncePerFrame } from '../../../kit/markup/once-per-frame.ts'
import { browserDevices } from './input.ts'
import { overlay } from './overlay.ts'
import { liveState } from './tabs.ts'

type Frame = Extract<StreamPacket, { kind: 'frame' }>

/** Sum of the margins on both sides of a device's screen, in pixels. */
const DEVICE_MARGIN = 48

let bitmap: ImageBitmap | undefined
let size: { w: number; h: number } | undefined
let newest: Frame | undefined
let isDecoding = false

/** Contains the canvas and the annotations. */
export const stageEl = (): HTMLElement => byId('bvStage')

/** Shows the watched page. */
export const screenEl = (): HTMLCanvasElement => stageEl().querySelector('canvas')!

export const hasPicture = (): boolean => bitmap !== undefined

export function showFrame(frame: Frame): void {
  newest = frame
  void decode()
}

/** Decodes one frame at a time, and skips all waiting ones except the newest. */
async function decode(): Promise<void> {
  if (isDecoding) return
  isDecoding = true
  for (let frame = newest; frame; frame = newest) {
    newest = undefined
    const next = await createImageBitmap(new Blob([frame.image], { type: 'image/jpeg' })).catch(() => undefined)
    if (!next) continue
    bitmap?.close()
    bitmap = next
    size = { w: frame.w, h: frame.h }
    paintSoon()
  }
  isDecoding = false
}

/** Repaints the last frame at the current size of the stage. */
export const paintSoon = oncePerFrame(paint)

function paint(): void {
  if (!bitmap || !size) return
  const [stage, canvas] = [stageEl(), screenEl()]
  if (canvas.width !== bitmap.width || canvas.height !== bitmap.height) {
    canvas.width = bitmap.width
    canvas.height = bitmap.height
  }
  const device = liveState.device && browserDevices[liveState.device]
  const margin = device ? DEVICE_MARGIN : 0
  const [across, down] = [stage.clientWidth - margin, stage.clientHeight - margin]
  // A page without a mobile layout is wider than the device, so scale it down.
  const fit = Math.min(device ? device.w : size.w, across, (down * size.w) / size.h) / size.w
  const scale = fit > 0 ? fit : 1
  const before = canvas.style.cssText
  canvas.style.width = `${Math.round(size.w * scale)}px`
  canvas.style.height = `${Math.round(size.h * scale)}px`
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
  stage.classList.add('live')
  if (canvas.style.cssText !== before) overlay.draw()
}

const TROUBLES: Record<NonNullable<TabState['trouble']>, string> = {
  unreachable: 'Nothing answers at this address. Reload once it does.',
  crashed: 'This page crashed. Reload it to go on.',
}

/** Shows the tab's error, or that the tab is still connecting. */
export function showTrouble(trouble: TabState['trouble']): void {
  stageEl().classList.toggle('trouble', trouble !== undefined)
  stageEl().querySelector('p')!.textContent = trouble ? TROUBLES[trouble] : 'Connecting…'
}

export function clearScreen(): void {
  showTrouble(undefined)
  bitmap?.close()
  bitmap = undefined
  size = undefined
  newest = undefined
  stageEl().classList.remove('live')
}

/** Returns the size of a page pixel on the stage. */
export function screenScale(): number {
  const { width, height } = screenEl().getBoundingClientRect()
  return size && width ? Math.min(width / size.w, height / size.h) : 1
}

/** Converts from page to stage coordinates. */
export function onStage({ x, y, w, h }: PageBox): PageBox {
  const scale = screenScale()
  const { offsetLeft, offsetTop } = screenEl()
  return { x: offsetLeft + x * scale, y: offsetTop + y * scale, w: w * scale, h: h * scale }
}
