/** Whether a key press triggers a shortcut. */
export type KeyTest = (event: KeyboardEvent) => boolean

/** Modifier keys that must be pressed (true) or not (false). Absent ones don't matter. */
interface Held {
  /** Meta or Control: both work on every platform. */
  cmd?: boolean
  alt?: boolean
  shift?: boolean
}

/**
 * Matches a key by the character that it types. If Option or Shift changes that character, use the key's `code`
 * instead, such as "KeyB" or "Digit1".
 */
function press(names: readonly string[], { cmd, alt, shift }: Held): KeyTest {
  return (event) => {
    const typed = cmd && event.key.length === 1 ? event.key.toLowerCase() : event.key
    return (
      (names.includes(typed) || names.includes(event.code)) &&
      (cmd ?? isCmd(event)) === isCmd(event) &&
      (alt ?? event.altKey) === event.altKey &&
      (shift ?? event.shiftKey) === event.shiftKey
    )
  }
}

const isCmd = (event: KeyboardEvent) => event.metaKey || event.ctrlKey

/** Allows Shift, which uppercase letters need, but no other modifier. */
export const plain = (...names: string[]) => press(names, { cmd: false, alt: false })
export const alone = (...names: string[]) => press(names, { cmd: false, alt: false, shift: false })
export const shifted = (...names: string[]) => press(names, { cmd: false, alt: false, shift: true })
export const option = (name: string) => press([name], { cmd: false, alt: true })
export function cmd(name: string, held: Omit<Held, 'cmd'> = {}): KeyTest {
  const test = press([name], { cmd: true, ...held })
  // On some keyboards, Control and Alt type characters such as [ and \.
  return (event) => test(event) && !(name.length === 1 && event.ctrlKey && event.altKey)
}

/**
 * Matches a character that many keyboards type with Option. On other keyboards, Option with the key `ownKey` is another
 * shortcut.
 */
export const typed =
  (character: string, ownKey: string): KeyTest =>
  (event) =>
    event.key === character && !isCmd(event) && !(event.altKey && event.code === ownKey)

export const anyOf =
  (...tests: KeyTest[]): KeyTest =>
  (event) =>
    tests.some((test) => test(event))
