import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { latestLines, nearEnd, newLines, wasRewritten } from './transcript-lines.ts'

// Longer than a block, with multibyte characters at all boundaries.
const LONG = 'é€😀'.repeat(400_000)

test('reads every complete line once, however long it is', () => {
  const file = join(scratchFolder(), 'a.jsonl')
  const state = { file, next: 0 }
  expect([...newLines(state)]).toEqual([])
  writeFileSync(file, `one\n${LONG}\ntwo\nhal`)
  expect([...newLines(state)]).toEqual(['one', LONG, 'two'])
  expect([...newLines(state)]).toEqual([])
  appendFileSync(file, 'f €\n')
  expect([...newLines(state)]).toEqual(['half €'])
  expect([...latestLines(file)]).toEqual(['', 'half €', 'two', LONG, 'one'])
  expect([...latestLines(file, 13)]).toEqual(['', 'half €'])

  writeFileSync(file, 'anew\n')
  expect(wasRewritten(state)).toBe(true)
  expect([...newLines(state)]).toEqual(['anew'])
  expect([...newLines(nearEnd(file, 3)!)]).toEqual(['ew'])
})
