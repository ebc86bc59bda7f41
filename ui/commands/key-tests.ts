/** Whether a key press is the one that a shortcut waits for. */
export type KeyTest = (event: KeyboardEvent) => boolean

/** Keys that must be held (true) or not (false); one that isn't named may be either. */
interface Held {
  /** Meta or Control: both do on every platform. */
  cmd?: boolean
  alt?: boolean
  shift?: boolean
}

/**
 * A key by the character that it types. Where Option or Shift changes that, it goes by its place on the keyboard
 * instead: "KeyB", "Digit1".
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

/** With no other key held but perhaps Shift, as upper-case letters need it. */
export const plain = (...names: string[]) => press(names, { cmd: false, alt: false })
export const alone = (...names: string[]) => press(names, { cmd: false, alt: false, shift: false })
export const shifted = (...names: string[]) => press(names, { cmd: false, alt: false, shift: true })
export const option = (name: string) => press([name], { cmd: false, alt: true })
export const cmd = (name: string, held: Omit<Held, 'cmd'> = {}) => press([name], { cmd: true, ...held })

/** A character that many keyboards type with Option. With Option at the key of its own, it is another shortcut. */
export const typed =
  (character: string, ownKey: string): KeyTest =>
  (event) =>
    event.key === character && !isCmd(event) && !(event.altKey && event.code === ownKey)

export const anyOf =
  (...tests: KeyTest[]): KeyTest =>
  (event) =>
    tests.some((test) => test(event))
