import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Frames } from './frames.ts'

beforeEach(() => void vi.useFakeTimers({ now: 100_000 }))
afterEach(() => void vi.useRealTimers())

/** Shows frames of 800 by 600, which are named by their data. Sharp pictures are named "sharp". */
function watch(capture = async (): Promise<string | undefined> => btoa('sharp')) {
  const shown: string[] = []
  const frames = new Frames({ onFrame: (image, w, h) => void shown.push(`${image} ${w}x${h}`), capture })
  frames.expect({ w: 800, h: 600 })
  const take = (name: string, { w = 800, inputAt = 0, pageScaleFactor = 1 } = {}) => {
    const metadata = {
      offsetTop: 0,
      pageScaleFactor,
      deviceWidth: w,
      deviceHeight: 600,
      scrollOffsetX: 0,
      scrollOffsetY: 0,
    }
    frames.take({ data: btoa(name), sessionId: 1, metadata }, inputAt)
  }
  /** Waits, and returns what was shown since the last call. */
  const after = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    return shown.splice(0).map((text) => text.replace(' 800x600', ''))
  }
  return { frames, take, after }
}

test('ignores the sizes and repeated frames that screenshots cause', async () => {
  const { frames, take, after } = watch()
  frames.isSharp = false
  take('a', { w: 801.4 })
  take('whole page', { w: 1600 })
  take('a')
  expect(await after(0)).toEqual(['a 801x600'])
  take('resized', { w: 500 })
  expect(await after(1499)).toEqual([])
  // A page that doesn't change in its new size sends no other frame.
  expect(await after(1)).toEqual(['resized 500x600'])
  frames.expect({ w: 500, h: 600 })
  take('resized', { w: 500 })
  expect(await after(2000)).toEqual(['resized 500x600'])
  take('wide page on a phone', { w: 500, pageScaleFactor: 0.5 })
  expect(await after(0)).toEqual(['wide page on a phone 1000x1200'])
})

test('shows a sharp picture of a still page, and waits longer if the page blinks', async () => {
  const { take, after } = watch()
  take('a')
  expect(await after(349)).toEqual(['a'])
  take('b')
  expect(await after(349)).toEqual(['b'])
  expect(await after(1)).toEqual(['sharp'])
  take('soon after')
  expect(await after(600)).toEqual(['soon after'])
  take('blink')
  expect(await after(1499)).toEqual(['blink'])
  expect(await after(1)).toEqual(['sharp'])
  await after(600)
  take('typed', { inputAt: Date.now() })
  expect(await after(350)).toEqual(['typed', 'sharp'])
})

test('never shows a sharp picture that is outdated', async () => {
  const pictures: ((png: string) => void)[] = []
  const { take, after } = watch(() => new Promise((resolve) => pictures.push((png) => resolve(btoa(png)))))
  take('old')
  await after(350)
  take('new')
  pictures[0]!('sharp old')
  expect(await after(350)).toEqual(['new'])
  pictures[1]!('sharp new')
  expect(await after(0)).toEqual(['sharp new'])
})
