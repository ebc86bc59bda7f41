import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { playProgram } from '../../../test/support/programs.ts'
import { scratchFolder, scratchHome, scratchRepo } from '../../../test/support/scratch.ts'
import { startServices } from '../../../test/support/services/services.ts'
import { home } from '../../base/state/home.ts'
import { writeJson } from '../../base/state/json-file.ts'
import { PortTaken, serve } from '../../server/server.ts'
import { changeRepos } from '../../work/change/work-state.ts'
import { readArgs } from '../arguments/args.ts'
import { up } from './up.ts'

vi.mock('../../server/server.ts', () => ({ serve: vi.fn(), PortTaken: class extends Error {} }))

const start = (...argv: string[]) => up(readArgs(argv, {}))
const started = () => vi.mocked(serve).mock.lastCall?.[0]

beforeEach(() => {
  scratchHome()
  vi.mocked(serve).mockReturnValue({ ready: Promise.resolve(4317) } as ReturnType<typeof serve>)
})

test('watches the given folders, the saved ones, or the repository of the current folder', async () => {
  const repo = scratchRepo({ 'src/a.ts': '' })
  const cwd = vi.spyOn(process, 'cwd').mockReturnValue(join(repo, 'src'))

  await start()
  expect(started()).toEqual({ repos: [repo], port: 4317, agent: undefined, open: false })
  await start('up', '..', '--agent', 'claude -p', '--port', '0', '--open')
  expect(started()).toEqual({ repos: [repo], port: 0, agent: 'claude -p', open: true })

  await expect(start('up', '..', '/no/such')).rejects.toThrow(
    "Quillo can't use /no/such: the folder /no/such doesn't exist",
  )
  cwd.mockReturnValue(scratchFolder())
  await start()
  expect(started()?.repos).toEqual([])
  cwd.mockReturnValue(repo)
  changeRepos(() => ['/saved'])
  await start()
  expect(started()?.repos).toEqual([])
})

test("writes the console's output to the log, once and with the time", async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  await start()
  console.log('watching', 2)
  vi.spyOn(console, 'log').mockReturnValue()
  vi.stubEnv('QUILLMAP_LOGGED', '1')
  await start()
  console.log('again')
  expect(readFileSync(home('server.log'), 'utf8')).toMatch(/^[\d-]+T[\d:.]+Z watching 2\n$/)
})

test('exits with an error if the port is taken, except in the background service', async () => {
  vi.mocked(serve).mockReturnValue({ ready: Promise.reject(new PortTaken(4317)) } as ReturnType<typeof serve>)
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never)
  const error = vi.spyOn(console, 'error').mockReturnValue()
  process.stdout.isTTY = false
  await start()
  expect(error.mock.lastCall?.[0]).toMatch(/^\d{4}-\d\d-\d\dT[\d:.]+Z \[quillmap\] /)
  vi.stubEnv('QUILLMAP_SERVICE', '1')
  await start()
  expect(exit.mock.calls).toEqual([[1], [0]])
})

test('adds the given folders to the engine that has the port, and opens its page', async () => {
  const engine = await startServices()
  const port = Number(new URL(engine.url).port)
  engine.on('POST /api/repos', () => ({}))
  writeJson(home('server.json'), { port, token: 'key', pid: process.pid })
  const opened = playProgram(process.platform === 'darwin' ? 'open' : 'xdg-open')
  vi.mocked(serve).mockReturnValue({ ready: Promise.reject(new PortTaken(port)) } as ReturnType<typeof serve>)
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => {
    throw new Error('exit')
  })
  const repo = scratchRepo({ 'src/a.ts': '' })
  await expect(start('up', join(repo, 'src'), '--port', String(port), '--open')).rejects.toThrow('exit')
  expect(exit).toHaveBeenCalledWith(0)
  expect(engine.asked).toMatchObject([{ path: '/api/repos', body: { path: repo } }])
  await expect.poll(opened).toMatchObject([{ args: [`http://localhost:${port}`] }])
})
