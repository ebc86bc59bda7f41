/** For all visits, or for this tab alone. */
type Kept = 'localStorage' | 'sessionStorage'

/** What page storage has under a key, or `start`. Page storage may be full, switched off or hold another's text. */
export function readText(key: string, start = '', kept: Kept = 'localStorage'): string {
  try {
    return globalThis[kept].getItem(key) ?? start
  } catch {
    return start
  }
}

/** Undefined takes the key away. False when it could not be kept: then it lasts as long as the page. */
export function writeText(key: string, text: string | undefined, kept: Kept = 'localStorage'): boolean {
  try {
    if (text === undefined) globalThis[kept].removeItem(key)
    else globalThis[kept].setItem(key, text)
    return true
  } catch {
    return false
  }
}

export function readJson<T>(key: string, start: T, kept?: Kept): T {
  try {
    const value = JSON.parse(readText(key, 'null', kept))
    // Some other kind of value was not written by us.
    return value !== null && kindOf(value) === kindOf(start ?? value) ? value : start
  } catch {
    return start
  }
}

/** The same for any value. */
export function writeJson(key: string, value: unknown, kept?: Kept): boolean {
  return writeText(key, value === undefined ? undefined : JSON.stringify(value), kept)
}

/** A choice that is kept as "1" and "0": setting it stores it. */
export function flag(key: string, start: boolean): { on: boolean } {
  let on: boolean | undefined
  return {
    get on() {
      on ??= readText(key, start ? '1' : '0') === '1'
      return on
    },
    set on(value) {
      on = value
      writeText(key, value ? '1' : '0')
    },
  }
}

function kindOf(value: unknown): string {
  return Array.isArray(value) ? 'list' : typeof value
}
