import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { CACHE_BUDGET } from '../../base/lru-cache.ts'
import { Analyzer } from './analyzer.ts'

/** A worker that does what the job's `repo` says, or returns it. */
const PROGRAM = `
  import { parentPort } from 'node:worker_threads'
  parentPort.on('message', ({ id, job, cacheLimit }) => {
    if (job.repo === 'crash') throw new Error('crashed')
    if (job.repo === 'exit') process.exit()
    while (job.repo === 'hang') {}
    for (const all = []; job.repo === 'eat'; ) all.push(Array(10_000).fill(job))
    const cached = job.repo === 'fill' ? cacheLimit : 0
    const result = job.repo === 'limit' ? cacheLimit : job.repo
    parentPort.postMessage(job.repo === 'fail' ? { id, error: 'failed', cached } : { id, result, cached })
  })`

function start(limits: { limitMs?: number; memoryMb?: number } = {}) {
  const folder = scratchFolder()
  writeFiles(folder, { 'worker.mjs': PROGRAM })
  const analyzer = new Analyzer({ program: join(folder, 'worker.mjs'), ...limits })
  onTestFinished(() => analyzer.stop())
  const scan = (...repos: string[]) =>
    Promise.all(repos.map((repo) => analyzer.scan(repo).catch((error: Error) => error.message)))
  return { analyzer, scan }
}

test('an error fails only its own job, and a crash also the jobs behind it', async () => {
  const { scan } = start()
  expect(await scan('fail', 'a')).toEqual(['failed', 'a'])
  // Post the next job before the crash of the thread is reported.
  expect(await scan('crash', 'a')).toEqual(['crashed', 'crashed'])
  expect(await scan('a')).toEqual(['a'])
  expect(await scan('exit')).toEqual(['The analysis worker stopped.'])
  expect(await scan('a')).toEqual(['a'])
})

test('stops a job in favor of the waiting ones', async () => {
  const { analyzer, scan } = start()
  const results = scan('hang', 'b')
  expect(analyzer.hasQueue).toBe(true)
  analyzer.preempt()
  expect(await results).toEqual(['It took too long while others waited.', 'b'])
})

test('stops a job that exceeds its time or memory, and runs the others', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { scan } = start({ limitMs: 600 })
  const first = scan('a')
  const others = scan('hang', 'b')
  await first
  vi.advanceTimersByTime(600)
  expect(await others).toEqual(['It took longer than 0.01 minutes, so it was stopped.', 'b'])
  expect(await start({ memoryMb: 32 }).scan('a', 'eat', 'b')).toEqual(['a', 'It needs more memory than there is.', 'b'])
})

test('lets a thread use the memory for caches that the others leave', async () => {
  const [large, small] = [start(), start()]
  await large.scan('fill')
  const [share] = await small.scan('limit')
  expect(share).toBeGreaterThan(0)
  expect(share).toBeLessThanOrEqual(CACHE_BUDGET / 2)
  expect(await large.scan('limit')).toEqual([CACHE_BUDGET])
})
