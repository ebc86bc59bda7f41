import { expect, test, vi } from 'vitest'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { HIDDEN } from '../../base/secrets.ts'
import type { Complete } from '../models/model-client.ts'
import type { ChangeContext } from '../prompts/change-context.ts'
import { type ExplainOptions, explain } from './explain.ts'
import { impactLines } from './impact-lines.ts'
import { explainLines, type WhyOptions } from './why.ts'

const TOKEN = `ghp_${'a1B2c3D4e5F6g7H8'.repeat(2)}`
const ORDERS = 'src/services/OrderService.ts'
const context: ChangeContext = {
  commits: '- abc1234 Take credit off the total',
  prBody: '',
  chat: '',
  touched: new Map(),
}

/** Creates a worktree, and a model that always gives this answer. `asked` contains the prompts. */
function start(answer: unknown, files: Record<string, string> = {}) {
  const worktree = scratchFolder()
  writeFiles(worktree, files)
  const asked: string[] = []
  const complete: Complete = async (settings, prompt, model) => {
    asked.push(`${model}${settings.personWaits ? ', now' : ''}\n${prompt}`)
    return JSON.stringify(answer)
  }
  const settings = { apiKey: 'k', model: 'big', fileModel: 'small' }
  const options = {
    repo: worktree,
    worktree,
    change: 'c',
    analysis: sampleChange(),
    settings,
    context: async () => context,
    complete,
  }
  return { asked, options }
}

test('explains a file, counts points about unknown code, and keeps the last explanation after an edit', async () => {
  const answer = {
    points: [
      'Takes `credit` off',
      { text: 'Calls `applyTax`', line: 3 },
      { text: 'Never below 0', line: 15 },
      { line: 1 },
    ],
    connects: [{ text: 'Saves it', files: [ORDERS, 'src/repositories/orderRepository.ts', 'src/other.ts', 3] }],
    check: { text: 'no list' },
    sources: [{ kind: 'commit', ref: 'abc1234', quote: 'Take credit off' }, { quote: 'Because I say so' }],
  }
  const { asked, options } = start(answer)
  const ask = (more: Partial<ExplainOptions>) => explain({ ...options, file: ORDERS, generate: false, ...more })
  expect([await ask({}), await ask({ file: 'src/other.ts', generate: true })]).toEqual([null, null])

  const written = await ask({ generate: true })
  expect(written).toEqual({
    file: ORDERS,
    points: [{ text: 'Takes `credit` off' }, { text: 'Never below 0', line: 15 }],
    connects: [{ text: 'Saves it', files: ['src/repositories/orderRepository.ts'] }],
    check: [],
    sources: [{ kind: 'commit', ref: 'abc1234', quote: 'Take credit off' }],
    leftOut: 1,
    model: 'big',
    at: expect.any(Number),
  })
  expect(asked).toEqual([
    expect.stringMatching(/^big, now\n.*## src\/repositories\/orderRepository\.ts \(connected\)/s),
  ])
  expect(await ask({ generate: true })).toEqual(written)
  expect(await ask({ force: true })).toEqual({ ...written, stale: true })

  const edited = sampleChange()
  edited.files.find(({ path }) => path === ORDERS)!.hunks[0]!.lines.pop()
  expect(await ask({ analysis: edited })).toEqual({ ...written, stale: true })
  expect(await ask({ file: null })).toBeNull()
  expect((await ask({ file: null, generate: true }))?.connects[0]?.files).toHaveLength(2)
  expect(asked).toHaveLength(2)
})

test('explains the effect on unchanged files, and asks about each of them only once', async () => {
  const caller = `const KEY = '${TOKEN}'\n\n${'//\n'.repeat(9)}const order = 1\n\nreturn totalOf(order)\n`
  const callers = { 'src/handlers/placeOrder.ts': caller, 'src/a.ts': caller, 'src/b.ts': caller }
  const sentence = 'Orders with credit cost less, says `totalOf`.'
  const { asked, options } = start(
    {
      files: [
        { path: 'handlers/placeOrder.ts', text: sentence },
        { path: 'src/a.ts', text: 'Orders cost less' },
      ],
    },
    callers,
  )
  const [node] = options.analysis.nodes.filter((each) => each.type === 'file' && each.impact)
  const more = ['src/a.ts', 'src/b.ts'].map((file) => ({ ...node!, id: `file:${file}`, file }))
  options.analysis.nodes.push(...(more as (typeof node)[] as never[]))
  const log = vi.spyOn(console, 'log').mockReturnValue()

  expect(await impactLines({ ...options, generate: false })).toEqual({ lines: {}, missing: 3 })
  const written = { lines: { 'src/handlers/placeOrder.ts': sentence.slice(0, -1) }, missing: 0 }
  expect(await impactLines({ ...options, generate: true })).toEqual(written)
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
  expect(asked[0]).toMatch(/^small\n.*\n11: \/\/\n12: const order = 1\n13: \n14: return totalOf\(order\)\n/s)
  expect(await impactLines({ ...options, generate: true })).toEqual(written)
  expect(asked).toHaveLength(1)
})

test('explains why lines are there, from what the diff shows of them', async () => {
  const text = `${'//\n'.repeat(10)}${`key('${TOKEN}')\n`}export totalOf\n`
  const { asked, options } = start(
    { text: ' Takes `credit` off, unlike `applyTax` ' },
    { [ORDERS]: text, '.env': 'A=1' },
  )
  const ask = (more: Partial<WhyOptions>) =>
    explainLines({ ...options, file: ORDERS, from: 14, to: 15, generate: true, ...more })
  expect(await ask({ generate: false })).toBeNull()
  const step = { file: ORDERS, hunks: [0], text: 'Credit counts' }
  const walk = {
    intro: 'Gift cards',
    steps: [step, { ...step, file: 'a.ts', text: 'Not this' }],
    leftOut: 0,
    model: '',
    at: 0,
  }
  expect(await ask({ walk })).toMatchObject({ text: 'Takes `credit` off, unlike applyTax', model: 'big' })
  const [prompt = ''] = asked
  const selected = /lines 14 to 15\n(.*?)\n\n##/s.exec(prompt)?.[1]?.split('\n')
  expect(selected?.map((line) => line.slice(0, 12))).toEqual(['+  const sum', '+  return Ma'])
  expect(prompt).toMatch(/^big, now\n.*Gift cards.*- Credit counts.*Take credit off/s)
  expect([prompt.includes(HIDDEN), prompt.includes(TOKEN), prompt.includes('Not this')]).toEqual([true, false, false])

  await ask({ from: 12, to: 15 })
  expect(/lines 12 to 15\n(.*?)\n\n##/s.exec(asked[1]!)?.[1]?.split('\n')).toHaveLength(5)
  await ask({ brief: true })
  await ask({ walk })
  expect(asked).toHaveLength(3)
  expect(await ask({ from: 90, to: 99 })).toBeNull()

  const secret = await ask({ file: '.env', from: 1, to: 1 })
  expect(secret).toMatchObject({ text: expect.stringContaining("doesn't send this file"), model: '' })
  expect(await ask({ file: '.env', generate: false })).toBeNull()
  await expect(ask({ from: 12, to: 12, complete: async () => '{"text": 3}' })).rejects.toThrow(
    "Couldn't explain these lines",
  )
  expect(asked).toHaveLength(3)
})
