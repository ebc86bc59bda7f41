import type { BrowserInput, KeyInput, TabInput, ViewDevice } from '../../../../common/records/browser.ts'

/** In menu order. Sizes are in CSS pixels. */
export const browserDevices: Record<ViewDevice, { label: string; w: number; h: number; dpr: number }> = {
  iphone: { label: 'iPhone 16', w: 393, h: 852, dpr: 3 },
  android: { label: 'Pixel 9', w: 412, h: 915, dpr: 2.625 },
  ipad: { label: 'iPad Air', w: 820, h: 1180, dpr: 2 },
}

/** Chromium's editing commands for macOS shortcuts, by modifiers and key. */
const editingCommands: Record<string, string> = {
  'Meta+a': 'selectAll',
  'Meta+z': 'undo',
  'Meta+Shift+z': 'redo',
  'Meta+Backspace': 'deleteToBeginningOfLine',
  'Alt+Backspace': 'deleteWordBackward',
  'Alt+Delete': 'deleteWordForward',
  'Meta+ArrowLeft': 'moveToBeginningOfLine',
  'Meta+ArrowRight': 'moveToEndOfLine',
  'Meta+ArrowUp': 'moveToBeginningOfDocument',
  'Meta+ArrowDown': 'moveToEndOfDocument',
  'Alt+ArrowLeft': 'moveWordLeft',
  'Alt+ArrowRight': 'moveWordRight',
  'Meta+Shift+ArrowLeft': 'moveToBeginningOfLineAndModifySelection',
  'Meta+Shift+ArrowRight': 'moveToEndOfLineAndModifySelection',
  'Meta+Shift+ArrowUp': 'moveToBeginningOfDocumentAndModifySelection',
  'Meta+Shift+ArrowDown': 'moveToEndOfDocumentAndModifySelection',
  'Alt+Shift+ArrowLeft': 'moveWordLeftAndModifySelection',
  'Alt+Shift+ArrowRight': 'moveWordRightAndModifySelection',
}

type Pressed = Pick<
  KeyboardEvent,
  'key' | 'code' | 'keyCode' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'location' | 'repeat'
>

/** Converts a keyboard event to input for the watched page. */
export function keyInput(event: Pressed, ev: 'down' | 'up'): KeyInput {
  const { key, code, keyCode, altKey, ctrlKey, metaKey, shiftKey, location, repeat } = event
  const held = [metaKey && 'Meta', altKey && 'Alt', shiftKey && 'Shift'].filter(Boolean)
  const command = editingCommands[[...held, key.length === 1 ? key.toLowerCase() : key].join('+')]
  const types = ev === 'down' && !metaKey && !ctrlKey
  const text = !types ? undefined : key === 'Enter' ? '\r' : key.length === 1 ? key : undefined
  return {
    type: 'key',
    ev,
    key,
    code,
    keyCode,
    mods: (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0),
    location,
    repeat,
    ...(text && { text }),
    ...(ev === 'down' && command && { commands: [command] }),
  }
}

/** Adds the missing protocol to a typed address. Returns undefined if the address is empty. */
export function addressOf(typed: string): string | undefined {
  const text = typed.trim()
  if (text === '' || /^https?:\/\//i.test(text)) return text || undefined
  const isLocal = /^(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?(?:\/|$)/i.test(text)
  return `${isLocal ? 'http' : 'https'}://${text}`
}

interface Waiting {
  message: BrowserInput
  done: (answer: unknown) => void
}

/**
 * Sends input one request at a time, because parallel requests may arrive in a different order. Consecutive moves are
 * merged while they wait, and so are wheel steps.
 */
export function createInputQueue(send: (message: BrowserInput) => Promise<unknown>) {
  const waiting: Waiting[] = []
  let isSending = false

  async function run(): Promise<void> {
    if (isSending) return
    isSending = true
    for (let next = waiting.shift(); next; next = waiting.shift())
      next.done(await send(next.message).catch(() => undefined))
    isSending = false
  }

  return (tab: string, input: TabInput): Promise<unknown> => {
    const message = { ...input, tab } as BrowserInput
    const last = waiting.at(-1)
    const merged = last && merge(last.message, message)
    if (merged) {
      last.message = merged
      return Promise.resolve()
    }
    return new Promise((done) => {
      waiting.push({ message, done })
      void run()
    })
  }
}

function merge(before: BrowserInput, after: BrowserInput): BrowserInput | undefined {
  if (before.tab !== after.tab) return undefined
  const isMove = (input: BrowserInput) => input.type === 'mouse' && input.ev === 'move'
  if (isMove(before) && isMove(after)) return after
  if (before.type !== 'wheel' || after.type !== 'wheel') return undefined
  return { ...after, dx: before.dx + after.dx, dy: before.dy + after.dy }
}
