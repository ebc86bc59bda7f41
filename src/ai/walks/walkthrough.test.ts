import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import type { Walkthrough } from '../../../common/records/walkthrough.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { keepSnapshot } from '../../base/state/hash-store.ts'
import { home } from '../../base/state/home.ts'
import type { Complete } from '../models/model-client.ts'
import { commentWalk, commentWalks } from './comment-walk.ts'
import { type ShownDiffs, shapeWalk } from './walk-answer.ts'
import { walkEdit } from './walk-edit.ts'
import { type WalkOptions, walkthrough } from './walkthrough.ts'

const settings = { apiKey: 'k', model: 'big', fileModel: 'small' }
const shown: ShownDiffs = {
  order: ['a.ts', 'b.ts', 'c.ts'],
  areas: [
    { file: 'a.ts', hunk: 0 },
    { file: 'a.ts', hunk: 1 },
    { file: 'b.ts', hunk: 0 },
    { file: 'c.ts', hunk: 0 },
    { file: 'c.ts', hunk: 1 },
  ],
  text: 'function total() {}',
}

test('puts each area into one step, and adds omitted ones in the order of the files', () => {
  const answer = {
    intro: 'Calls `total` and `refund`',
    steps: [
      { file: 'b.ts', hunks: ['H2', 'H2', 'x', '', null], text: 'Adds it', asks: ['Why here?', 'w'.repeat(41), 7] },
      { file: 'gone.ts', hunks: ['[H0]', 3], text: 'First' },
      { file: 'a.ts', hunks: ['h0'], text: 'Again' },
    ],
  }
  expect(shapeWalk(answer, shown, { model: 'm', whole: true })).toEqual({
    intro: 'Calls `total` and refund',
    steps: [
      { file: 'b.ts', hunks: [0], text: 'Adds it', asks: ['Why here?'] },
      { file: 'a.ts', hunks: [0], text: 'First' },
      { file: 'a.ts', hunks: [1], text: '', extra: true },
      { file: 'c.ts', hunks: [0, 1], text: '', extra: true },
    ],
    leftOut: 1,
    model: 'm',
    at: expect.any(Number),
  })
  expect(shapeWalk(answer, shown, { model: 'm', whole: false }).steps).toHaveLength(2)
  for (const odd of [null, 'text', [], { steps: { file: 1 } }]) {
    expect(shapeWalk(odd, shown, { model: 'm', whole: false }).steps).toEqual([])
  }
})

test('writes a walkthrough step by step, stores it, and returns the last one after an edit', async () => {
  const repo = scratchRepo({ a: '' })
  const prompts: string[] = []
  const finished = { file: 'src/services/OrderService.ts', text: 'Takes credit off' }
  const complete: Complete = async (_settings, prompt, _model, _onUsage, onText) => {
    prompts.push(prompt)
    const mark = prompt.split(`### ${finished.file}\n[`)[1]!.split(']')[0]
    const pieces = ['{"intro":"Credit","steps":[', JSON.stringify({ ...finished, hunks: [mark] }), ',{"file":"sr']
    pieces.map((_, at) => onText?.(pieces.slice(0, at + 1).join('')))
    // Cut off after the complete step, which counts.
    return pieces.join('')
  }
  const analysis = sampleChange()
  const context = async () => ({ commits: '- abc Credit', prBody: '', chat: '', touched: new Map() })
  const base = { repo, worktree: repo, change: 'c', analysis, settings, context, complete, generate: false }
  const walk = (more: Partial<WalkOptions> = {}) => walkthrough({ ...base, ...more })
  expect(await walk()).toBeNull()

  const partial: number[] = []
  const written = await walk({ generate: true, onPartial: ({ steps }) => partial.push(steps.length) })
  expect(partial).toEqual([0, 1])
  expect(written).toMatchObject({
    intro: 'Credit',
    steps: expect.arrayContaining([{ file: finished.file, hunks: [0], text: finished.text }]),
  })
  const areas = written!.steps.flatMap(({ file, hunks }) => hunks.map((hunk) => `${file} ${hunk}`))
  expect(new Set(areas).size).toBe(areas.length)
  expect(await walk({ generate: true })).toEqual(written)
  expect(prompts).toHaveLength(1)
  expect(prompts[0]).toContain('- abc Credit')

  // Of two simultaneous edits, none is lost.
  const add = (text: string) => walkEdit({ op: 'add', index: 0, step: { file: finished.file, text } }, analysis)
  await Promise.all([walk({ edit: add('One') }), walk({ edit: add('Two') })])
  const steps = (found: Walkthrough | null) => found?.steps.slice(0, 2).map(({ text }) => text)
  expect(steps(await walk())).toEqual(['Two', 'One'])

  const edited = sampleChange()
  edited.files.find(({ path }) => path === finished.file)!.hunks[0]!.lines.pop()
  const stale = await walk({ analysis: edited })
  expect([stale?.stale, steps(stale)]).toEqual([true, ['Two', 'One']])
})

test('applies only the edits that a user may make', () => {
  const analysis = sampleChange()
  const { path: file } = analysis.files[0]!
  const walk = {
    intro: '',
    steps: [{ file, hunks: [0], text: '', extra: true }],
    leftOut: 0,
    model: 'm',
    at: 1,
  } as Walkthrough
  const edit = (request: unknown, from = walk) => walkEdit(request, analysis)(from).steps
  expect(edit({ op: 'remove', index: 0 })).toEqual(walk.steps)
  const narrated = [{ file, hunks: [0], text: 'Because', user: true }]
  expect(edit({ op: 'narrate', index: 0, step: { text: ' Because ' } })).toEqual(narrated)
  const step = { file, text: 'Look', hunks: [99, 'x'], lines: [3, 5] }
  const added = edit({ op: 'add', index: 1, step })
  expect(added[1]).toEqual({ file, hunks: [0], text: 'Look', user: true, lines: [3, 5] })
  expect(edit({ op: 'remove', index: 1 }, { ...walk, steps: added })).toEqual(walk.steps)
  for (const odd of [null, { op: 'add', index: 9, step }, { op: 'add', index: 0, step: { ...step, file: 'no.ts' } }]) {
    expect(edit(odd)).toEqual(walk.steps)
  }
})

test('walks through the edits of one answer, until its files are no longer stored', async () => {
  const repo = scratchRepo({ 'a.ts': 'one\ntwo\n' })
  const [before, after] = ['one\n', 'one\ntwo\n'].map((text) => keepSnapshot(Buffer.from(text)))
  const comment = {
    id: 'abc123',
    text: 'Add two',
    target: { file: 'a.ts', line: 1 },
    turns: [
      {
        by: 'agent',
        name: 'Codex',
        text: 'Done',
        at: 't1',
        kind: 'resolve',
        span: { from: { 'a.ts': before }, to: { 'a.ts': after } },
      },
      { by: 'agent', text: 'Nothing to do', at: 't2', kind: 'reply' },
    ],
  } as unknown as Comment
  const complete: Complete = async () => '{"intro":"In short: it adds two","steps":[]}'
  const walk = (turnAt: string, generate = false) =>
    commentWalk({ repo, worktree: repo, comment, turnAt, settings, generate, complete })
  expect([await walk('t1'), await walk('t2', true)]).toEqual([null, null])

  const written = await walk('t1', true)
  expect(written).toMatchObject({ steps: [{ file: 'a.ts', hunks: [0], extra: true }], changedAgain: [] })
  const entry = { id: 'abc123', at: 't1', file: 'a.ts', line: 1, text: 'Add two', agent: 'Codex', steps: 1 }
  expect(commentWalks(repo, repo)).toEqual([entry])
  writeFiles(repo, { 'a.ts': 'other\n' })
  expect(await walk('t1')).toEqual({ ...(written as object), changedAgain: ['a.ts'] })
  rmSync(home('snapshots', before!))
  expect(await walk('t1')).toBe('missing')
})
