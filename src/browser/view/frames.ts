import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'

/** How long a page must be still before it is shown sharp. */
const STILL_MS = 350
/** The same for a page with a blinking caret or a clock, which would flicker between sharp and blurred. */
const BLINKING_STILL_MS = 1500
/** A change this soon after a sharp picture is a blink, unless the user caused it. */
const BLINK_MS = 1000
/** A change this soon after a sharp picture doesn't cause another one. */
const REST_MS = 400
/** How long frames of another size are held back. Screenshots of the whole page cause them. */
const ODD_FRAMES_MS = 1500

interface Size {
  w: number
  h: number
}

interface FramesOptions {
  onFrame(image: Uint8Array, w: number, h: number): void
  /** Takes a sharp picture, as a PNG in Base64. */
  capture(): Promise<string | undefined>
}

/** Selects the browser's frames to show, and adds a sharp picture when the page is still. */
export class Frames {
  readonly #options: FramesOptions
  /** Whether still pages are shown sharp. */
  isSharp = true
  /** The expected size. Undefined before the first frame of a page with a size of its own. */
  #size: Size | undefined
  #shown: Size = { w: 0, h: 0 }
  #last = ''
  /** Shows the last frame of another size if no further frame arrives. */
  #odd: NodeJS.Timeout | undefined
  #oddSince = 0
  #still = STILL_MS
  #timer: NodeJS.Timeout | undefined
  #isCapturing = false
  #sharpAt = 0

  constructor(options: FramesOptions) {
    this.#options = options
  }

  /** Sets the size of the following frames. Without it, the next frame determines the size. */
  expect(size?: Size): void {
    this.#size = size && { w: size.w, h: size.h }
    this.#shown = this.#size ?? this.#shown
    this.#forgetOdd()
    this.#last = ''
  }

  /** Called for a new page, which may blink less. */
  forgetBlinking(): void {
    this.#still = STILL_MS
  }

  /** `inputAt` is the time of the last user input, in milliseconds. */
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
    // After a screenshot, the browser sends the same frame again, which must not replace a sharp picture.
    if (data === this.#last) return
    this.#last = data
    // A phone zooms out if a page is wider than its screen, and shows more of it.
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
    // The page has changed in the meantime, so the picture is outdated.
    if (last !== this.#last) return this.#settle()
    if (png) this.#options.onFrame(Buffer.from(png, 'base64'), this.#shown.w, this.#shown.h)
    this.#sharpAt = Date.now()
    this.#still = STILL_MS
  }
}
