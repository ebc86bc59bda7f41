import { expect, test } from 'vitest'
import type { Moves } from '../../../core/change/lines-now.ts'
import { pageState } from '../../../core/state/state.ts'
import {
  addRequest,
  agentBox,
  composerBox,
  draftIn,
  dropSent,
  keepDraft,
  lastTyped,
  moveDrafts,
  noteTyped,
} from './drafts.ts'

test('keeps a draft with its change and place until exactly this text was sent', () => {
  pageState.openId = 'a'
  const box = composerBox({ file: 'cart.ts', line: 3 })
  keepDraft(box, 'Why 3? ')
  pageState.openId = 'b'
  expect([composerBox({ file: 'cart.ts', line: 3 }), agentBox()].map(draftIn)).toEqual(['', ''])
  keepDraft(box, 'Why 3? And ')
  expect([dropSent(box, 'Why 3?'), draftIn(box)]).toEqual([false, 'Why 3? And '])
  expect([dropSent(box, 'Why 3? And'), draftIn(box)]).toEqual([true, ''])
})

test('moves drafts with their lines, except for one that is being sent', () => {
  pageState.openId = 'moving'
  const boxAt = (line: number) => composerBox({ file: 'cart.ts', line })
  keepDraft(boxAt(3), 'Sent')
  noteTyped(boxAt(4), 'Begun')
  const moves = { path: (path: string) => path, follow: (_: string, line: number) => line + 2 } as Moves
  moveDrafts(moves, { from: '', to: '' }, new Set([boxAt(3)]))
  expect([3, 4, 5, 6].map((line) => draftIn(boxAt(line)))).toEqual(['Sent', '', '', 'Begun'])
  expect(lastTyped()).toBe('Begun')
})

test('adds a prepared request after existing text, and only once', () => {
  const box = agentBox()
  addRequest(box, 'Use the client. ')
  addRequest(box, 'Use the client. ')
  expect(draftIn(box)).toBe('Use the client. ')
  keepDraft(box, 'Wait\n')
  addRequest(box, 'Use the client.')
  expect(draftIn(box)).toBe('Wait\nUse the client.')
})
