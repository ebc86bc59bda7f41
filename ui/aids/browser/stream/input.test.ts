import { expect, test } from 'vitest'
import type { BrowserInput } from '../../../../common/records/browser.ts'
import { addressOf, createInputQueue, keyInput } from './input.ts'
import { pagePath, samePage } from './page-url.ts'

test('completes typed addresses, and compares pages', () => {
  const led = ['localhost:3000/cart', '127.0.0.1', 'localhosts.example', 'HTTPS://a.b', '  '].map(addressOf)
  expect(led).toEqual([
    'http://localhost:3000/cart',
    'http://127.0.0.1',
    'https://localhosts.example',
    'HTTPS://a.b',
    undefined,
  ])
  expect([samePage('http://a/b/#x', 'http://a/b'), samePage('http://a/#/b', 'http://a/')]).toEqual([true, false])
  expect([pagePath('http://a/b?c#/d'), pagePath('http://a')]).toEqual(['/b?c#/d', '/'])
})

test('converts keys to text, editing commands and modifiers', () => {
  const none = {
    code: '',
    keyCode: 0,
    altKey: false,
    ctrlKey: false,
    metaKey: false,
    shiftKey: false,
    location: 0,
    repeat: false,
  }
  const sent = (key: string, held: object = {}) => {
    const { text, commands, mods } = keyInput({ ...none, key, ...held }, 'down')
    return [text, commands?.[0], mods]
  }
  expect(sent('a', { metaKey: true })).toEqual([undefined, 'selectAll', 4])
  expect(sent('a', { ctrlKey: true })).toEqual([undefined, undefined, 2])
  expect(sent('A', { shiftKey: true })).toEqual(['A', undefined, 8])
  expect(sent('Enter')).toEqual(['\r', undefined, 0])
})

test('sends input in order, one message at a time, and merges waiting moves', async () => {
  const sent: BrowserInput[] = []
  let inProgress = 0
  const queue = createInputQueue(async (message) => {
    expect(++inProgress).toBe(1)
    sent.push(message)
    await new Promise((resolve) => setTimeout(resolve, 1))
    inProgress--
  })
  const move = (x: number) => queue('a', { type: 'mouse', ev: 'move', x, y: 0, buttons: 0 })
  const wheel = (dy: number) => queue('a', { type: 'wheel', x: 0, y: 0, dx: 0, dy })
  const text = (letter: string) => queue('a', { type: 'text', text: letter })
  await Promise.all([text('a'), move(1), move(2), text('b'), move(3), wheel(1), wheel(2), text('c')])
  const short = sent.map((message) =>
    'text' in message ? message.text : 'dy' in message ? message.dy : 'x' in message && message.x,
  )
  expect(short).toEqual(['a', 2, 'b', 3, 3, 'c'])
})
