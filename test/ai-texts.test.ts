import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Story } from '../common/records/story.ts'
import { updateConfig } from '../src/base/state/settings.ts'
import { startEngine, type TestEngine } from './support/engine.ts'
import { runGit, scratchFolder, scratchHome, scratchRepo, writeFiles } from './support/scratch.ts'
import { playModels, useKey, useLocal } from './support/services/models.ts'

const BEFORE = {
  'src/orders.ts': 'export function totalOf(order: number[]) {\n  return order.length\n}\n',
  'src/pay.ts':
    "import { totalOf } from './orders'\nexport function pay(order: number[]) {\n  if (!order.length) return 0\n  return totalOf(order)\n}\n",
  'src/cart.ts': "import { totalOf } from './orders'\nexport const cart = (order: number[]) => totalOf(order)\n",
  'src/notes.ts': 'export const a = 1\n',
  'test/pay.test.ts': 'pay([])\n',
  'deploy/.env': 'PORT=1\nHOST=shop\nLEVEL=info\nPLAIN=hunter\n',
}
const AFTER = {
  'src/fees.ts': 'export const feeOf = (total: number) => total / 100\n',
  'src/orders.ts': 'export function totalOf(order: number[], credit: number) {\n  return order.length - credit\n}\n',
  'src/pay.ts':
    "import { totalOf } from './orders'\nexport function pay(order: number[]) {\n  return totalOf(order, 1)\n}\n",
  'src/notes.ts': '// What it is.\nexport const a = 1\n',
  'test/pay.test.ts': 'pay([1])\n',
}

// biome-ignore lint/suspicious/noExplicitAny: answers of many shapes, of which each test names what it looks at.
type Reply = Record<string, any>

/** Starts an engine with an analyzed change, and returns functions that call the change's routes. */
async function openChange(options: Parameters<typeof startEngine>[0] = {}) {
  const repo = scratchRepo(BEFORE)
  runGit(repo, 'switch', '--quiet', '--create', 'credit')
  writeFiles(repo, AFTER)
  const engine = await startEngine({ repos: [repo], ...options })
  await expect.poll(async () => (await listed(engine))?.version).toBe(1)
  const { id } = (await listed(engine))!
  const get = async (path: string): Promise<Reply> => {
    const [, answer] = await engine.call(`${path}${path.includes('?') ? '&' : '?'}s=${id}`)
    return answer as Reply
  }
  const post = (path: string, data: object) => engine.call(`${path}?s=${id}`, data)
  /** Waits until the text at this path is no longer being written. */
  const settled = async (path: string) => {
    await expect.poll(async () => (await get(path)).state).not.toBe('working')
    return get(path.replace(/&?go=1/, ''))
  }
  return { repo, engine, id, get, post, settled }
}

const listed = async (engine: TestEngine) => ((await engine.call('/api/sessions'))[1] as Reply).sessions[0]

test('writes the story of a change, and keeps it if the models fail', async () => {
  scratchHome()
  const models = await playModels()
  useKey(models)
  const { repo, engine, get, settled } = await openChange()
  // Request the story before the code has been unchanged for long enough.
  await expect.poll(async () => (await listed(engine)).storyWaiting?.reason).toBe('quiet')
  const held = models.hold()
  expect(await get('/api/story')).toMatchObject({ state: 'working', model: 'played/summary' })
  const { storyWriting, storyWaiting } = await listed(engine)
  expect([storyWriting, storyWaiting]).toEqual([true, undefined])
  held.letGo()
  const story = (await settled('/api/story')) as Story
  expect(story).toMatchObject({ state: 'ready', summary: expect.any(String), where: 'OpenRouter' })
  const about = Object.fromEntries(story.files.map(({ path, fixed, change }) => [path, fixed ?? typeof change]))
  expect(about).toEqual({
    'src/fees.ts': 'string',
    'src/orders.ts': 'string',
    'src/pay.ts': 'string',
    'src/notes.ts': 'Comments only',
    'test/pay.test.ts': expect.stringMatching(/test/i),
  })
  const sent = models.asked.map(({ prompt }) => prompt).join('\n')
  expect([sent.includes('order.length - credit'), sent.includes('What it is.')]).toEqual([true, false])

  // After a failed retry, the old texts stay, with an error that says why there are no new ones.
  models.always(() => ({ status: 402 }))
  writeFiles(repo, { 'src/pay.ts': `${AFTER['src/pay.ts']}export const more = 1\n` })
  await expect.poll(async () => (await listed(engine))?.version).toBe(2)
  await get('/api/story?retry=1')
  await expect.poll(async () => (await get('/api/story')).error).toMatch(/credit/i)
  expect(await get('/api/story')).toMatchObject({ summary: story.summary, summaryStale: true })

  updateConfig((config) => ({ ...config, aiOff: true }))
  const off = { state: 'off', disabled: true }
  expect([await get('/api/story'), await get('/api/impacts')]).toEqual([off, { ...off, lines: {} }])
})

test('retries a useless response of a model only on request', async () => {
  scratchHome()
  const models = await playModels()
  useKey(models)
  models.always(() => ({ says: {} }))
  const { get, settled } = await openChange()
  await settled('/api/story')
  const count = models.asked.length
  expect([(await get('/api/story')).state, models.asked.length]).toEqual(['error', count])
  expect((await get('/api/story?retry=1')).state).toBe('working')
})

test("isn't blocked by a model that hangs once the user selects another one", async () => {
  scratchHome()
  const models = await playModels()
  useLocal(models, 'ollama', 'hangs')
  models.always(({ model }) => (model === 'hangs' ? 'silence' : undefined))
  const { get, post, settled } = await openChange()
  await get('/api/story')
  await expect.poll(() => models.asked.length).toBe(1)
  const choice = { provider: 'local', runner: 'ollama', baseUrl: models.local.ollama, model: 'qwen' }
  expect(await post('/api/ai', choice)).toMatchObject([200, { ok: true }])
  expect(await settled('/api/story')).toMatchObject({ state: 'ready', model: 'qwen', summary: expect.any(String) })
  expect(models.asked.filter(({ model }) => model === 'hangs')).toHaveLength(1)
})

test('writes walkthroughs, explains lines and files, and describes effects on other files', async () => {
  scratchHome()
  const models = await playModels()
  useKey(models)
  const { engine, get, post, settled } = await openChange()
  expect(await get('/api/walk-plan?go=1')).toEqual({ state: 'small' })
  expect([await get('/api/walkthrough'), await get('/api/walkthrough?part=3')]).toEqual(
    Array(2).fill({ state: 'none' }),
  )

  const held = models.hold(200)
  expect(await get('/api/walkthrough?go=1')).toEqual({ state: 'working' })
  await expect.poll(async () => (await get('/api/walkthrough')).walkthrough?.intro).toMatch(/^The change goes/)
  held.letGo()
  const { walkthrough } = await settled('/api/walkthrough')
  expect(walkthrough.steps.map(({ file }: Reply) => file)).toContain('src/orders.ts')

  const step = { file: 'src/orders.ts', hunks: [0], text: 'Look here' }
  expect(await post('/api/walkthrough/edit', { op: 'add', index: 0, step })).toMatchObject([200, { ok: true }])
  expect((await get('/api/walkthrough')).walkthrough.steps[0]).toEqual({ ...step, user: true })

  const lines = '/api/why?file=src/orders.ts&from=1&to='
  expect(await get(`${lines}2&go=1`)).toMatchObject({ state: 'ready', answer: { model: 'played/summary' } })
  expect([await get(`${lines}401`), await get(`${lines}402`)]).toEqual([
    { state: 'none' },
    { error: 'Not a range of lines.' },
  ])
  expect(await get('/api/explain?file=src/pay.ts&go=1')).toMatchObject({
    state: 'ready',
    explanation: { file: 'src/pay.ts' },
  })
  const { lines: impacts } = await settled('/api/impacts')
  expect(Object.keys(impacts)).toEqual(['src/cart.ts'])
  expect(await get('/api/comment-walks')).toEqual({ walks: [] })
  expect((await engine.ask('/api/comment-walk?id=abc')).status).toBe(404)
})

test('never sends passwords to a model, but sends the code around them unchanged', async () => {
  scratchHome()
  const models = await playModels()
  useKey(models)
  models.secrets.push('Tr0ub4dor', 'x9f8e7d6c5b4a', 'hunter', 'Gr8Secret')
  const { repo, engine, get, settled } = await openChange()
  runGit(repo, 'mv', 'deploy/.env', 'deploy/settings.txt')
  const code = "export const open = (password: string) => connect({ password, token: tokenOf('shop') })"
  writeFiles(repo, {
    'deploy/settings.txt': `${BEFORE['deploy/.env']}MORE=hunter2\n`,
    'deploy/app.yaml': 'db:\n  password: Tr0ub4dor&3\nenv:\n  - name: API_KEY\n    value: x9f8e7d6c5b4a\n',
    'src/db.ts': `${code}\nconst dsn: string = 'Server=db;Password=Gr8Secret!'\n`,
  })
  await get('/api/story')
  await expect.poll(async () => (await listed(engine))?.version).toBe(2)
  await get('/api/risks?go=1')
  for (const path of ['story', 'walkthrough?go=1', 'explain?go=1', 'risks']) await settled(`/api/${path}`)
  const lines = '/api/why?file=deploy/settings.txt&from=1&to=3&go=1'
  expect((await get(lines)).answer.text).toMatch(/^Quillo doesn't send this file/)
  const shapes = ['files', 'walk', 'explanation', 'risks']
  const whole = shapes.filter((shape) => models.asked.some((one) => one.shape === shape && one.prompt.includes(code)))
  expect(whole).toEqual(shapes)
})

test('never shows texts of an earlier task in the same folder', async () => {
  scratchHome()
  const models = await playModels()
  useKey(models)
  // The same files for each task, with different lines. The removed check is a risk.
  const filesOf = (task: string) => ({
    'src/pay.ts': `export function pay(order) {\n  if (!can${task}(order)) return 0\n}\n`,
    'src/cart.ts': `export const cart = open${task}Cart()\n`,
  })
  const repo = scratchRepo(filesOf('Base'))
  const tree = join(scratchFolder(), 'agent')
  const engine = await startEngine({ repos: [repo] })

  async function doTask(folder: string, task: string) {
    const held = models.hold()
    writeFiles(folder, filesOf(task))
    const item = async () => {
      const { sessions } = (await engine.call('/api/sessions'))[1] as Reply
      return sessions.find(({ path }: Reply) => path === folder)
    }
    await expect.poll(item).toBeTruthy()
    const { id } = await item()
    const get = async (path: string) =>
      (await engine.call(`/api/${path}${path.includes('?') ? '&' : '?'}s=${id}`))[1] as Reply
    await expect.poll(async () => JSON.stringify(await get('analysis'))).toContain(`open${task}Cart`)

    const { summary, files } = await get('story')
    const states = await Promise.all(['risks', 'walkthrough', 'explain'].map(async (text) => (await get(text)).state))
    const lines = files.filter(({ change }: Reply) => change)
    expect([summary, lines, states, (await item()).risks]).toEqual([undefined, [], Array(3).fill('none'), undefined])

    held.letGo()
    const texts = ['story', 'risks', 'walkthrough', 'explain']
    for (const text of texts) await get(`${text}?go=1`)
    for (const text of texts) await expect.poll(async () => (await get(text)).state).toBe('ready')
    await expect.poll(async () => (await item()).risks).toMatchObject({ must: 1 })
  }

  await doTask(repo, 'First')
  runGit(repo, 'commit', '--quiet', '--all', '--message', 'First')
  await doTask(repo, 'Second')
  runGit(repo, 'stash', '--quiet')
  runGit(repo, 'switch', '--quiet', '--create', 'third')
  await doTask(repo, 'Third')
  // The branch continues after it was merged.
  runGit(repo, 'commit', '--quiet', '--all', '--message', 'Third')
  runGit(repo, 'branch', '--force', 'main')
  await doTask(repo, 'Fourth')
  for (const task of ['Fifth', 'Sixth']) {
    runGit(repo, 'worktree', 'add', '--quiet', '-B', 'agent', tree, 'main')
    await doTask(tree, task)
    runGit(repo, 'worktree', 'remove', '--force', tree)
  }
})

test('finds the risks of a change once it is idle, and counts the open ones', async () => {
  scratchHome()
  const models = await playModels()
  useKey(models)
  const { engine, id, get, post, settled } = await openChange({ riskIdleMs: 1 })
  await expect.poll(async () => (await listed(engine))?.risks).toBeTruthy()
  const { risks, marks } = await settled('/api/risks')
  expect(marks).toEqual({})
  expect((await listed(engine)).risks.must + (await listed(engine)).risks.check).toBe(risks.risks.length)
  for (const { key } of risks.risks) await post('/api/risk-mark', { key, mark: 'checked' })
  expect((await listed(engine)).risks).toBeUndefined()
  expect((await get('/api/risks')).marks[risks.risks[0].key]).toBe('checked')
  expect((await post('/api/risk-mark', { key: 'k'.repeat(65), mark: null }))[0]).toBe(400)
  expect(models.asked.every(({ asked }) => asked)).toBe(true)
  expect(id).toBeTruthy()
})

test('still knows the risks after a restart', async () => {
  scratchHome()
  const models = await playModels()
  useKey(models)
  const { repo, engine } = await openChange({ riskIdleMs: 1 })
  await expect.poll(async () => (await listed(engine))?.risks).toBeTruthy()
  const { risks } = await listed(engine)
  await engine.close()
  writeFiles(repo, { 'src/pay.ts': `${AFTER['src/pay.ts']}export const more = 1\n` })
  const again = await startEngine({ repos: [repo] })
  await expect.poll(async () => (await listed(again))?.risks).toEqual(risks)
  const { id } = await listed(again)
  expect((await again.call(`/api/risks?s=${id}`))[1]).toMatchObject({ state: 'ready', stale: true })
})
