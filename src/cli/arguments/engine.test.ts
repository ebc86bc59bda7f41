import { beforeEach, expect, test, vi } from 'vitest'
import { scratchHome, scratchRepo } from '../../../test/support/scratch.ts'
import { type Services, startServices } from '../../../test/support/services/services.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { home } from '../../base/state/home.ts'
import { writeJson } from '../../base/state/json-file.ts'
import { notify } from '../commands/notify.ts'
import { open } from '../commands/open.ts'
import { readArgs } from './args.ts'

const log = vi.spyOn(console, 'log').mockReturnValue()
beforeEach(() => void scratchHome())

const args = (...words: string[]) => readArgs(['command', ...words], {})

/** Starts a mock engine that records its requests. */
async function playEngine(): Promise<Services> {
  const engine = await startServices()
  writeJson(home('server.json'), { port: Number(new URL(engine.url).port), token: 'key', pid: process.pid })
  return engine
}

test.each([
  [[], { cwd: process.cwd(), agent: null }],
  [['--agent', 'codex', '{"cwd":"/work/shop"}'], { cwd: '/work/shop', agent: 'codex' }],
  [['{"cwd":"/work'], { cwd: process.cwd(), agent: null }],
  [['{"cwd":""}'], { cwd: process.cwd(), agent: null }],
])('reports the working folder for the arguments %j', async (words, body) => {
  const engine = await playEngine()
  await notify(args(...words))
  expect(engine.asked).toMatchObject([{ path: '/api/notify', headers: { 'x-quillmap-token': 'key' }, body }])
  await notify(args('--port', '1'))
  expect(engine.asked).toHaveLength(1)
})

test('waits only briefly for a busy engine', async () => {
  const engine = await playEngine()
  engine.on('POST /api/notify', () => new Promise(() => {}))
  const start = Date.now()
  await notify(args())
  expect(Date.now() - start).toBeLessThan(10_000)
})

test("opens a page in a worktree that the engine doesn't know yet", async () => {
  const repo = scratchRepo({})
  const url = 'http://localhost:3000/cart'
  await expect(open(args('localhost:3000', repo))).rejects.toThrow('usage: quillmap open <http(s) url> [repo]')
  await expect(open(args(url, repo, '--port', '1'))).rejects.toThrow(
    "Quillo isn't running on http://127.0.0.1:1. Start it with: quillmap up",
  )

  const engine = await playEngine()
  let seen = false
  engine.on('POST /api/browser/start', () => ({ status: {} }))
  engine.on('POST /api/notify', () => {
    seen = true
    return {}
  })
  engine.on('POST /api/browser/new', () => (seen ? {} : Response.json({ error: 'Unknown session.' }, { status: 404 })))
  await open(args(url, repo), 1)
  expect(log).toHaveBeenLastCalledWith(
    expect.stringContaining(`Opened ${url} in the Quillo browser, shown on ${repo}.`),
  )
  const opening = { path: `/api/browser/new?s=${changeIdOf(repo)}`, body: { url } }
  expect(engine.asked).toMatchObject([{ body: {} }, opening, { body: { cwd: repo } }, opening])

  engine.on('POST /api/browser/new', () => Response.json({ error: 'No browser.' }, { status: 500 }))
  await expect(open(args(url, repo), 1)).rejects.toThrow("Quillo couldn't open it: No browser.")
})
