import { afterEach, expect, test, vi } from 'vitest'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { pageState } from '../../core/state/state.ts'
import { fileLines, forgetFileLines, loadFileLines, whileOpen } from './worktree-files.ts'

afterEach(() => vi.unstubAllGlobals())

function open(id: string): void {
  pageState.openId = id
  pageState.analysis = sampleChange()
  pageState.analysisOf = id
}

test('keeps the lines of each change and analysis separate', async () => {
  const answers: ((text: string) => void)[] = []
  const ask = vi.fn(
    () => new Promise<Response>((done) => answers.push((text) => done(Response.json({ path: 'a', lines: [text] })))),
  )
  vi.stubGlobal('fetch', ask)

  open('one')
  const both = Promise.all([loadFileLines('a.ts'), loadFileLines('a.ts')])
  expect(ask).toHaveBeenCalledOnce()
  open('two')
  const late = whileOpen('one', both)
  answers[0]!('of one')
  expect([await late, fileLines('a.ts')]).toEqual([undefined, undefined])

  const old = loadFileLines('a.ts')
  forgetFileLines()
  const fresh = loadFileLines('a.ts')
  answers[2]!('new')
  await fresh
  answers[1]!('old')
  await old
  expect(fileLines('a.ts')).toEqual(['new'])
})
