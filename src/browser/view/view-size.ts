import type { Unchecked } from '../../../common/json-values.ts'
import type { ViewDevice, ViewSize } from '../../../common/records/browser.ts'

/** The user agent that each device sends to servers. */
export const DEVICE_UA: Readonly<Record<ViewDevice, string>> = {
  iphone:
    'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.0 Mobile/15E148 Safari/604.1',
  ipad: 'Mozilla/5.0 (iPad; CPU OS 18_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.0 Mobile/15E148 Safari/604.1',
  android:
    'Mozilla/5.0 (Linux; Android 15; Pixel 9) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/131.0.0.0 Mobile Safari/537.36',
}

/** Reads the requested size from a query or a body, and limits it to what can be shown. */
export function viewSize({ w, h, dpr, device, control }: Unchecked<ViewSize>): ViewSize {
  const known = (Object.keys(DEVICE_UA) as ViewDevice[]).find((name) => name === device)
  return {
    w: Math.round(within(w, 240, 3840) ?? 1280),
    h: Math.round(within(h, 240, 2400) ?? 800),
    dpr: Math.round((within(dpr, 1, known ? 3 : 2) ?? 2) * 4) / 4,
    ...(known && { device: known }),
    // Values in a query are strings.
    ...(String(control) === 'true' && { control: true }),
  }
}

function within(value: unknown, least: number, most: number): number | undefined {
  // Null and '' become 0.
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? Math.min(most, Math.max(least, number)) : undefined
}
