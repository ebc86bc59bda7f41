import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'

/** How long the page must stand still before it is shown sharp. */
const STILL_MS = 350
/** The same for a page whose caret blinks or whose clock ticks: it would flicker between sharp and blurred. */
const BLINKING_STILL_MS = 1500
/** A change this soon after a sharp picture, and without the reviewer's doing, is a blink. */
const BLINK_MS = 1000
/** A change this soon after a sharp picture asks for no other. */
const REST_MS = 400
/** How long pictures of another size are held back: they come while somebody takes a screenshot of the whole page. */
const ODD_FRAMES_MS = 1500

interface Size {
  w: number
  h: number
}

interface FramesOptions {
  onFrame(image: Uint8Array, w: number, h: number): void
  /** Takes a sharp picture, a PNG in Base64. */
  capture(): Promise<string | undefined>
}

/** Chooses which of the browser's pictures are shown, and has a page that stands still shown sharp. */
export class Frames {
  readonly #options: FramesOptions
  /** Whether still pages are shown sharp. */
  isSharp = true
  /** What is expected; nothing before the first picture of a page that has its own. */
  #size: Size | undefined
  #shown: Size = { w: 0, h: 0 }
  #last = ''
  /** The last picture of another size. When no other comes, that is how the page looks now. */
  #odd: NodeJS.Timeout | undefined
  #oddSince = 0
  #still = STILL_MS
  #timer: NodeJS.Timeout | undefined
  #isCapturing = false
  #sharpAt = 0

  constructor(options: FramesOptions) {
    this.#options = options
  }

  /** Pictures have this size from now on. Without one the next picture tells it, and is shown whatever its size. */
  expect(size?: Size): void {
    this.#size = size && { w: size.w, h: size.h }
    this.#shown = this.#size ?? this.#shown
    this.#forgetOdd()
    this.#last = ''
  }

  /** Another page may blink less. */
  forgetBlinking(): void {
    this.#still = STILL_MS
  }

  /** `inputAt` is when the reviewer last did something, in milliseconds. */
  take(frame: Protocol.Page.ScreencastFrameEvent, inputAt: number): void {
    const { data, metadata } = frame
    const now = Date.now()
    const w = Math.round(metadata.deviceWidth || (this.#size?.w ?? 0))
    const h = Math.round(metadata.deviceHeight || (this.#size?.h ?? 0))
    this.#size ??= { w, h }
    clearTimeout(this.#odd)
    if (Math.abs(w - this.#size.w) > 1 || Math.abs(h - this.#size.h) > 1) {
      this.#oddSince ||= now
      const left = this.#oddSince + ODD_FRAMES_MS - now
      if (left > 0) {
        this.#odd = setTimeout(() => this.take(frame, inputAt), left)
        return
      }
      this.#size = { w, h }
    }
    this.#oddSince = 0
    // After a screenshot the browser paints the same picture again, which must not replace a sharp one.
    if (data === this.#last) return
    this.#last = data
    // A phone shows a page that is wider than its screen smaller, and so more of it.
    const [shownW, shownH] = [w, h].map((length) => Math.round(length / (metadata.pageScaleFactor || 1)))
    this.#shown = { w: shownW!, h: shownH! }
    this.#options.onFrame(Buffer.from(data, 'base64'), this.#shown.w, this.#shown.h)

    if (this.#isCapturing) return
    const rested = now - this.#sharpAt
    if (rested < BLINK_MS && inputAt < this.#sharpAt) this.#still = BLINKING_STILL_MS
    if (rested > REST_MS) this.#settle()
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#forgetOdd()
  }

  #forgetOdd(): void {
    clearTimeout(this.#odd)
    this.#oddSince = 0
  }

  #settle(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.#sharpen(), this.#still)
  }

  async #sharpen(): Promise<void> {
    if (!this.isSharp) return
    const last = this.#last
    this.#isCapturing = true
    const png = await this.#options.capture()
    this.#isCapturing = false
    // The page has changed meanwhile: its old picture would replace the new one, and stay.
    if (last !== this.#last) return this.#settle()
    if (png) this.#options.onFrame(Buffer.from(png, 'base64'), this.#shown.w, this.#shown.h)
    this.#sharpAt = Date.now()
    this.#still = STILL_MS
  }
}
