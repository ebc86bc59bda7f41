import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'
import { asList, asNumber, asText, type Unchecked } from '../../../common/json-values.ts'
import type { BrowserInput, MouseButton } from '../../../common/records/browser.ts'
import { viewSize } from './view-size.ts'
import type { WatchedTab } from './watched-tab.ts'

type Given = Unchecked<BrowserInput>

type InputCommand =
  | ['Input.dispatchMouseEvent', Protocol.Input.DispatchMouseEventRequest]
  | ['Input.dispatchKeyEvent', Protocol.Input.DispatchKeyEventRequest]
  | ['Input.insertText', Protocol.Input.InsertTextRequest]

const MOST_TEXT = 2000
const MOST_COMMANDS = 4
/** Alt, Control, Meta and Shift. */
const MODIFIERS = 0b1111

/** Applies user input to a tab. Returns the selected text if it is to be copied. */
export async function takeInput(watched: WatchedTab, input: Given): Promise<string | undefined> {
  switch (input.type) {
    case 'copy':
      return watched.selection()
    case 'answer':
      return void (await watched.answer(input.accept === true, asText(input.text).slice(0, MOST_TEXT)))
    case 'pick':
      // Don't wait: the page may show a dialog about it, whose answer is sent as the next input.
      return void watched.pick(asNumber(input.at))
    case 'size':
      return void (await watched.resize(viewSize(input)))
    case 'nav':
      return go(watched, asText(input.to))
    default:
      // Don't wait between commands: while the page is busy, later input must not be lost.
      for (const [method, params] of inputCommands(input)) void watched.fire(method, params)
      // A click or a key may have opened a list.
      if (isDone(input)) void watched.findList()
  }
}

/** Whether a click or a key press is complete. */
const isDone = ({ type, ev }: Given) =>
  (type === 'mouse' && ev !== 'down' && ev !== 'move') || (type === 'key' && ev === 'up')

async function go(watched: WatchedTab, to: string): Promise<undefined> {
  if (to === 'reload') await watched.fire('Page.reload')
  else if (to === 'stop') await watched.fire('Page.stopLoading')
  else if (to === 'back' || to === 'forward') await watched.fire('Runtime.evaluate', { expression: `history.${to}()` })
  else if (/^https?:\/\//.test(to)) await watched.fire('Page.navigate', { url: to })
}

/** Converts mouse and keyboard input to commands for the browser. Ignores other messages. */
export function inputCommands(input: Given): InputCommand[] {
  switch (input.type) {
    case 'mouse':
      return mouse(input)
    case 'wheel': {
      const deltas = { deltaX: asNumber(input.dx), deltaY: asNumber(input.dy) }
      return [['Input.dispatchMouseEvent', { type: 'mouseWheel', ...pointOf(input), ...deltas }]]
    }
    case 'text':
      return [['Input.insertText', { text: asText(input.text).slice(0, MOST_TEXT) }]]
    case 'key':
      return [['Input.dispatchKeyEvent', key(input)]]
    default:
      return []
  }
}

function mouse(input: Given): InputCommand[] {
  const at = pointOf(input)
  const buttons = asNumber(input.buttons)
  const button = buttonOf(input.button)
  const send = (type: Protocol.Input.DispatchMouseEventRequest['type'], more: object): InputCommand => [
    'Input.dispatchMouseEvent',
    { type, ...at, ...more },
  ]
  const clickCount = Math.max(1, asNumber(input.count))
  switch (input.ev) {
    case 'move':
      return [send('mouseMoved', { button: buttons === 0 ? 'none' : button, buttons })]
    case 'down':
      return [send('mousePressed', { button, buttons, clickCount })]
    case 'up':
      return [send('mouseReleased', { button, buttons, clickCount })]
    default: {
      const click = { button: 'left', clickCount: 1 }
      return [send('mousePressed', click), send('mouseReleased', click)]
    }
  }
}

function key(input: Given): Protocol.Input.DispatchKeyEventRequest {
  const keyCode = asNumber(input.keyCode)
  const common = {
    key: asText(input.key).slice(0, 32),
    code: asText(input.code).slice(0, 32),
    modifiers: asNumber(input.mods) & MODIFIERS,
    windowsVirtualKeyCode: keyCode,
    nativeVirtualKeyCode: keyCode,
    location: asNumber(input.location),
  }
  if (input.ev === 'up') return { type: 'keyUp', ...common }
  const text = asText(input.text).slice(0, 8)
  const commands = asList(input.commands)
    .filter((command): command is string => typeof command === 'string' && /^[a-z]{1,48}:?$/i.test(command))
    .slice(0, MOST_COMMANDS)
  return {
    ...(text ? { type: 'keyDown', text, unmodifiedText: text } : { type: 'rawKeyDown' }),
    ...common,
    autoRepeat: input.repeat === true,
    ...(commands.length > 0 && { commands }),
  }
}

const pointOf = (input: Given) => ({ x: asNumber(input.x), y: asNumber(input.y) })

const buttonOf = (value: unknown): MouseButton => (value === 'middle' || value === 'right' ? value : 'left')
