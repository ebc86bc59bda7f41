import type { StreamPacket } from '../../../common/records/browser.ts'
import { browserDevices } from './input.ts'
import { liveState } from './tabs.ts'

type Frame = Extract<StreamPacket, { kind: 'frame' }>

/** The room around a device's screen. */
const DEVICE_MARGIN = 48

/** The last picture of the watched page, painted on a canvas. `onSize` hears when it takes another room on the stage. */
export function createScreen(canvas: HTMLCanvasElement, stage: HTMLElement, onSize: () => void) {
  let bitmap: ImageBitmap | undefined
  let size: { w: number; h: number } | undefined
  let newest: Frame | undefined
  let isDecoding = false
  let willPaint = false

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

  function paintSoon(): void {
    if (willPaint) return
    willPaint = true
    requestAnimationFrame(() => {
      willPaint = false
      paint()
    })
  }

  function paint(): void {
    if (!bitmap || !size) return
    if (canvas.width !== bitmap.width || canvas.height !== bitmap.height) {
      canvas.width = bitmap.width
      canvas.height = bitmap.height
    }
    const device = liveState.device && browserDevices[liveState.device]
    const [across, down] = [stage.clientWidth, stage.clientHeight].map((length) => length - DEVICE_MARGIN) as [
      number,
      number,
    ]
    // A page that isn't made for phones is wider than their screen, which shows it smaller.
    const fit = device ? Math.min(device.w, across, (down * size.w) / size.h) / size.w : 1
    const scale = fit > 0 ? fit : 1
    const before = canvas.style.cssText
    canvas.style.width = `${Math.round(size.w * scale)}px`
    canvas.style.height = `${Math.round(size.h * scale)}px`
    canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
    stage.classList.add('live')
    if (canvas.style.cssText !== before) onSize()
  }

  return {
    show(frame: Frame): void {
      newest = frame
      void decode()
    },
    paintSoon,
    clear(): void {
      bitmap?.close()
      bitmap = undefined
      size = undefined
      newest = undefined
      stage.classList.remove('live')
    },
    hasPicture: () => bitmap !== undefined,
    /** Stage pixels to one of the page's. */
    scale(): number {
      const { width, height } = canvas.getBoundingClientRect()
      return size && width ? Math.min(width / size.w, height / size.h) : 1
    },
  }
}
