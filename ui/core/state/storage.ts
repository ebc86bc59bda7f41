type Kept = 'localStorage' | 'sessionStorage'

/** Reads from web storage. Returns `start` if there is no value or storage is disabled. */
export function readText(key: string, start = '', kept: Kept = 'localStorage'): string {
  try {
    return globalThis[kept].getItem(key) ?? start
  } catch {
    return start
  }
}

/** Writes to web storage; undefined removes the key. Returns false on failure, for example when storage is full. */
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
    // Ignore values of another type, which weren't written by this version.
    return value !== null && kindOf(value) === kindOf(start ?? value) ? value : start
  } catch {
    return start
  }
}

export function writeJson(key: string, value: unknown, kept?: Kept): boolean {
  return writeText(key, value === undefined ? undefined : JSON.stringify(value), kept)
}

/** A boolean setting in local storage. */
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
