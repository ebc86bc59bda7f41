import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Story } from '../../../common/records/story.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { commitAll, idOf, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { answerTo, shapeIn } from '../../../test/support/services/model-answers.ts'
import { playModels, useKey } from '../../../test/support/services/models.ts'
import { analyze } from '../../analysis/analyze.ts'
import type { Complete } from '../models/model-client.ts'
import { type ModelSettings, storySettings } from '../models/model-settings.ts'
import { contextFor } from '../prompts/change-context.ts'
import { batches } from './file-lines.ts'
import { type StoryOptions, writeStory } from './story.ts'

const TOKEN = `ghp_${'a1B2c3D4e5F6g7H8'.repeat(2)}`

/** Creates a repository in which a commit gives the reason for one file, and other edits are uncommitted. */
function shop() {
  const repo = scratchRepo({ 'src/orders.ts': '// Orders\nexport const orders = []\n', 'src/notes.ts': '// Old\n' })
  const base = idOf(repo)
  const fees = `export function feesOf(order) {\n  return order.total / 10\n}\n`
  commitAll(repo, { 'src/fees.ts': fees }, 'Add fees\n\nThe bank charges us for every order since May')
  commitAll(repo, {}, 'Earn more\n\nLast year ended with a loss')
  writeFiles(repo, {
    'src/orders.ts': "// Orders\nimport { feesOf } from './fees'\nexport const orders = [feesOf({ total: 1 })]\n",
    'src/pay.ts': `export const pay = () => call('${TOKEN}')\n`,
    'src/notes.ts': '// New\n',
    'test/fees.test.ts': "test('fees', () => {})\n",
  })
  return { repo, base }
}

const storyOf = ({ repo, base }: ReturnType<typeof shop>, more: Partial<StoryOptions> = {}) =>
  writeStory({
    repo,
    worktree: repo,
    change: 'c',
    analysis: analyze(repo, { base }),
    settings: storySettings()!,
    context: () => contextFor(repo, base, []),
    ...more,
  })

const fileOf = (story: Story | undefined, path: string) => story!.files.find((file) => file.path === path)!

test('describes each source file, sends no other diffs, and never asks twice', async () => {
  const models = await playModels()
  useKey(models)
  models.secrets.push(TOKEN, '// New')
  const change = shop()
  const story = await storyOf(change)
  expect(story).toMatchObject({ state: 'ready', where: 'OpenRouter', inputs: ['diff', '2 commits'] })
  expect(story.why).toBe('Last year ended with a loss')
  expect(story.summary).toBe('People get what 5 changed files do')
  expect(story.files.map(({ path, fixed, change }) => [path, fixed ?? change])).toEqual([
    ['src/fees.ts', 'Adds `feesOf`'],
    ['src/orders.ts', 'Adds `feesOf`'],
    ['src/pay.ts', 'Adds `call`'],
    ['test/fees.test.ts', 'Tests · 1 new case'],
    ['src/notes.ts', 'Comments only'],
  ])
  const quote = 'The bank charges us for every order since May'
  expect(fileOf(story, 'src/fees.ts')).toMatchObject({ why: quote, source: { kind: 'commit', quote } })

  const asked = models.asked.length
  const context = vi.fn()
  expect(await storyOf(change, { context })).toEqual(story)
  expect([context.mock.calls.length, models.asked.length]).toEqual([0, asked])

  const file = join(change.repo, 'src/pay.ts')
  writeFileSync(file, 'export const payLater = 1\n')
  const steps: Story[] = []
  const next = await storyOf(change, { onProgress: (step) => steps.push(step), summarize: false })
  expect(fileOf(steps[0], 'src/pay.ts')).toMatchObject({
    change: 'Adds `call`',
    stale: true,
    pending: { state: 'writing' },
  })
  expect(fileOf(next, 'src/pay.ts').change).toBe('Adds `payLater`')
  expect(next.summaryStale).toBe(true)
  expect(models.asked.length).toBe(asked + 1)
  writeFileSync(file, `export const pay = () => call('${TOKEN}')\n`)
  expect(await storyOf(change)).toEqual(story)
  expect(models.asked.length).toBe(asked + 1)
})

const SETTINGS: ModelSettings = { apiKey: 'k', model: 'big', fileModel: 'small' }
const NO_CONTEXT = { commits: '', prBody: '', chat: '', touched: new Map<string, string[]>() }

/** Writes the story of `count` made-up files with one line each. `length` makes these lines longer. */
async function told(
  name: string,
  { count = 3, length = 10, ...more }: Partial<StoryOptions> & { count?: number; length?: number },
): Promise<Story> {
  const files = Array.from({ length: count }, (_, nth) => {
    const text = `+export const name${nth} = fetchFees('${'x'.repeat(length)}')`
    const path = `src/f${`${nth}`.padStart(3, '0')}.ts`
    return { path, status: 'modified' as const, layer: 'other', added: 1, removed: 0, hunks: [hunk(0, 1, text)] }
  })
  const analysis = { ...sampleChange(), nodes: [], edges: [], files, storyline: { entries: [], tiers: {} } }
  return writeStory({
    repo: name,
    worktree: '',
    change: 'c',
    analysis,
    settings: SETTINGS,
    context: async () => NO_CONTEXT,
    ...more,
  })
}

const stock: Complete = async (_, prompt) => JSON.stringify(answerTo(prompt, shapeIn(prompt)!))
/** Creates a model. `choose` returns its answer as a value or a text, or undefined for the standard answer. */
const model =
  (choose: (prompt: string, nth: number) => unknown): Complete =>
  async (settings, prompt, name) => {
    const answer = choose(prompt, calls++)
    if (answer === undefined) return stock(settings, prompt, name)
    return typeof answer === 'string' ? answer : JSON.stringify(answer)
  }
let calls = 0

const isFor = (shape: string) => (prompt: string) => shapeIn(prompt) === shape

test('asks about a few files at a time, 120 in total, and reports how many are ahead of each', async () => {
  expect(batches(['a', 'b', 'c', 'd', 'e'], (path) => (path === 'b' ? 13_000 : 5000), false)).toEqual([
    ['a'],
    ['b'],
    ['c', 'd', 'e'],
  ])
  expect(batches(['a', 'b', 'c'], () => 5000, true)).toEqual([['a', 'b'], ['c']])

  const steps: Story[] = []
  const story = await told('many', { count: 125, complete: stock, onProgress: (step) => steps.push(step) })
  expect([story.skipped, story.files.length, story.files.filter(({ change }) => change).length]).toEqual([5, 125, 120])
  const pending = steps[3]!.files.map((file) => file.pending)
  expect(pending.slice(10, 14)).toEqual([
    ...Array(2).fill({ state: 'writing' }),
    { state: 'queued', ahead: 12 },
    { state: 'queued', ahead: 13 },
  ])
})

test('sends one request at a time to a local model', async () => {
  let [atOnce, most] = [0, 0]
  const complete: Complete = async (...call) => {
    most = Math.max(most, ++atOnce)
    const answer = await stock(...call)
    atOnce--
    return answer
  }
  const settings: ModelSettings = { ...SETTINGS, local: 'ollama', baseUrl: 'http://127.0.0.1:11434' }
  expect((await told('local', { count: 9, complete, settings })).where).toBe('this Mac')
  expect(most).toBe(1)
})

test('keeps what was written if a request fails or an answer is cut off', async () => {
  const cutShort = model((prompt) => {
    if (isFor('summary')(prompt)) throw new Error('No credit')
    return '{"files": [{"path": "src/f000.ts", "what": "adds `name0`"}, {"path": "src/f001.ts", "role": "Fees"}, {"path": "sr'
  })
  const story = await told('broken', { complete: cutShort })
  expect(story).toMatchObject({ state: 'error', error: "Couldn't write the story: No credit" })
  expect(story.files.map(({ role, change, failed }) => ({ role, change, failed }))).toEqual([
    { change: 'Adds `name0`' },
    { role: 'Fees' },
    { failed: true },
  ])
  const later = await told('broken', { complete: model((prompt) => (isFor('files')(prompt) ? 'No.' : undefined)) })
  expect([later.state, later.error, later.files[2]!.failed]).toEqual(['ready', undefined, true])

  const refusing = model(() => {
    throw new Error('No credit')
  })
  const small = await told('small', { count: 1, complete: refusing })
  expect(small).toMatchObject({
    state: 'ready',
    smallFiles: ['src/f000.ts'],
    error: "Couldn't write the story: No credit",
  })
})

test('checks each line against the diff and the words of people', async () => {
  const context = {
    commits: '- abc1234 Charge fees for every order\nThe bank wants them\n- not a commit',
    prBody: 'Charge fees\n\nOld orders stay free of charge',
    chat: '',
    touched: new Map([['abc1234', ['src/f000.ts', 'src/f001.ts', 'src/f002.ts']]]),
  }
  const lines = [
    { change: 'Calls `payTwice`', why: 'Keeps old orders free of charge', quote: 'Old orders stay free of charge' },
    { change: 'Calls `fetchFees`', why: 'Old orders stay free of charge', quote: 'Old orders stay free of charge' },
    { change: 'Adds fees', why: 'Charges fees for every order', quote: 'Charge fees for every order' },
    { change: 'Adds fees', why: 'Makes customers happy', quote: 'Customers have to be happy' },
    { change: 'Adds fees', why: 'Gives `fetchFees` its orders', link: 'src/f001.ts' },
    { change: 'Adds fees', why: 'Nobody knows' },
  ]
  const complete = model((prompt) => {
    if (!isFor('files')(prompt)) return undefined
    return { files: lines.map((line, nth) => ({ path: `src/f00${nth}.ts`, ...line })) }
  })
  const story = await told('checked', { count: 6, complete, context: async () => context })
  expect(story.inputs).toEqual(['diff', '1 commit', 'PR description'])
  expect(story.files.map(({ change, why, source, whyLink }) => [change, why, source?.kind ?? whyLink])).toEqual([
    [undefined, 'Keeps old orders free of charge', 'pr'],
    ['Calls `fetchFees`', undefined, undefined],
    ['Adds fees', undefined, undefined],
    ['Adds fees', undefined, undefined],
    ['Adds fees', 'Gives `fetchFees` its orders', 'src/f001.ts'],
    ['Adds fees', undefined, undefined],
  ])
})

test('asks for shorter texts, and only then cuts them', async () => {
  const long = `Adds ${'fees and '.repeat(20)}more`
  const prompts: string[] = []
  const complete = model((prompt) => {
    prompts.push(prompt)
    if (isFor('files')(prompt)) return { files: [{ path: 'src/f000.ts', role: 'Fees', change: long, why: '' }] }
    return {
      summary: prompt.includes('too long') ? 'Orders have fees' : long,
      bullets: [{ text: ' ' }, { text: 'Fees', files: ['x'] }],
    }
  })
  const files = told('long', { complete })
  const { summary, bullets, files: lines } = await files
  expect([summary, bullets]).toEqual(['Orders have fees', [{ text: 'Fees', files: [] }]])
  expect(lines[0]!.change).toMatch(/^Adds (?:fees and )+fees…$|^Adds .{60,85}…$/)
  expect(prompts.filter((prompt) => prompt.includes('too long'))).toHaveLength(3)
})

test("doesn't store a summary if there is no line about any file", async () => {
  let fails = true
  const complete = model((prompt) => {
    if (!isFor('files')(prompt)) return { summary: fails ? 'Something changes' : 'Orders have fees' }
    if (fails) throw new Error('No answer')
    return { files: [0, 1, 2].map((nth) => ({ path: `src/f00${nth}.ts`, role: 'Fees', change: 'Adds fees' })) }
  })
  expect((await told('guessed', { complete })).summary).toBe('Something changes')
  fails = false
  expect((await told('guessed', { complete })).summary).toBe('Orders have fees')
})
