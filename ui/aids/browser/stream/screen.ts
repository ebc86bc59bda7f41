import type { StreamPacket, TabState } from '../../../../common/records/browser.ts'
import type { PageBox } from '../../../../common/records/page-notes.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { oncePerFrame } from '../../../kit/markup/once-per-frame.ts'
import { browserDevices } from './input.ts'
import { overlay } from './overlay.ts'
import { liveState } from './tabs.ts'

type Frame = Extract<StreamPacket, { kind: 'frame' }>

/** The room around a device's screen. */
const DEVICE_MARGIN = 48

let bitmap: ImageBitmap | undefined
let size: { w: number; h: number } | undefined
let newest: Frame | undefined
let isDecoding = false

/** The room that there is for the watched page and what lies over it. */
export const stageEl = (): HTMLElement => byId('bvStage')

/** The screen on the stage, where the page's pictures are painted. */
export const screenEl = (): HTMLCanvasElement => stageEl().querySelector('canvas')!

export const hasPicture = (): boolean => bitmap !== undefined

/** Puts the page's newest picture on the screen. */
export function showFrame(frame: Frame): void {
  newest = frame
  void decode()
}

/** One picture is decoded at a time, and only the newest waits. */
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

/** Paints the last picture again, in the size that the screen has by then. */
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
  // A page that isn't made for phones is wider than their screen, which shows it smaller.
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

/** Says in the picture's place why there is none. */
export function showTrouble(trouble: TabState['trouble']): void {
  stageEl().classList.toggle('trouble', trouble !== undefined)
  stageEl().querySelector('p')!.textContent = trouble ? TROUBLES[trouble] : 'Connecting…'
}

/** Another tab will be watched: nothing of this one stays. */
export function clearScreen(): void {
  showTrouble(undefined)
  bitmap?.close()
  bitmap = undefined
  size = undefined
  newest = undefined
  stageEl().classList.remove('live')
}

/** Stage pixels to one of the watched page's. */
export function screenScale(): number {
  const { width, height } = screenEl().getBoundingClientRect()
  return size && width ? Math.min(width / size.w, height / size.h) : 1
}

/** Where something of the watched page lies on the stage. */
export function onStage({ x, y, w, h }: PageBox): PageBox {
  const scale = screenScale()
  const { offsetLeft, offsetTop } = screenEl()
  return { x: offsetLeft + x * scale, y: offsetTop + y * scale, w: w * scale, h: h * scale }
}
