import { expect, test } from 'vitest'
import { inputCommands } from './input.ts'

const MOUSE = 'Input.dispatchMouseEvent'
const KEY = 'Input.dispatchKeyEvent'
const at = { x: 3, y: 4 }
const key = { key: 'a', code: 'KeyA', location: 0, modifiers: 15, windowsVirtualKeyCode: 65, nativeVirtualKeyCode: 65 }

test.each<[object, [string, object][]]>([
  [
    { type: 'mouse', ev: 'move', ...at, buttons: 0 },
    [[MOUSE, { type: 'mouseMoved', ...at, button: 'none', buttons: 0 }]],
  ],
  [
    { type: 'mouse', ev: 'move', ...at, button: 'right', buttons: 2 },
    [[MOUSE, { type: 'mouseMoved', ...at, button: 'right', buttons: 2 }]],
  ],
  [
    { type: 'mouse', ev: 'down', ...at, button: 'other', buttons: 1, count: 2 },
    [[MOUSE, { type: 'mousePressed', ...at, button: 'left', buttons: 1, clickCount: 2 }]],
  ],
  [
    { type: 'mouse', x: 3, y: '4' },
    [
      [MOUSE, { type: 'mousePressed', x: 3, y: 0, button: 'left', clickCount: 1 }],
      [MOUSE, { type: 'mouseReleased', x: 3, y: 0, button: 'left', clickCount: 1 }],
    ],
  ],
  [{ type: 'wheel', ...at, dx: 0, dy: 48 }, [[MOUSE, { type: 'mouseWheel', ...at, deltaX: 0, deltaY: 48 }]]],
  [{ type: 'text', text: 'x'.repeat(3000) }, [['Input.insertText', { text: 'x'.repeat(2000) }]]],
  [
    {
      type: 'key',
      ev: 'down',
      key: 'a',
      code: 'KeyA',
      keyCode: 65,
      mods: 31,
      text: 'a',
      commands: ['a1', 'b:', 'c', 'd', 'e', 'f'],
    },
    [
      [
        KEY,
        { type: 'keyDown', ...key, text: 'a', unmodifiedText: 'a', autoRepeat: false, commands: ['b:', 'c', 'd', 'e'] },
      ],
    ],
  ],
  [
    { type: 'key', key: 'a', code: 'KeyA', keyCode: 65, mods: 15, repeat: true },
    [[KEY, { type: 'rawKeyDown', ...key, autoRepeat: true }]],
  ],
  [
    { type: 'key', ev: 'up', key: 'a', code: 'KeyA', keyCode: 65, mods: 15, text: 'a' },
    [[KEY, { type: 'keyUp', ...key }]],
  ],
  [{ type: 'other' }, []],
])('converts %j to %j', (input, commands) => {
  expect(inputCommands(input as Record<string, unknown>)).toEqual(commands)
})
