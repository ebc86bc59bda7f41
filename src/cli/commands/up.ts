import { appendFileSync, fstatSync, mkdirSync, statSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { format } from 'node:util'
import { attempt } from '../../../common/attempt.ts'
import { engineUrl } from '../../../common/engine-api.ts'
import { openWithSystem } from '../../base/programs/opener.ts'
import { Refusal } from '../../base/refusal.ts'
import { findEngine, postToEngine } from '../../base/state/engine-client.ts'
import { home } from '../../base/state/home.ts'
import { mainCheckout } from '../../git/worktree/main-checkout.ts'
import { repoRoot } from '../../git/worktree/repo-root.ts'
import { PortTaken, serve } from '../../server/server.ts'
import { loadRepos } from '../../work/change/work-state.ts'
import type { Args } from '../arguments/args.ts'
import { worktreeAround } from '../arguments/repo-arg.ts'
import { cleanText } from '../clean-output.ts'

const LAST_EVENTS_MS = 2000
const ADD_MS = 5000

/** Starts the engine, which keeps the process running until a signal stops it. */
export async function up(args: Args): Promise<void> {
  keepLog()
  if (!(args.port >= 0 && args.port < 65536)) throw new Refusal('The port must be a number from 0 to 65535.')
  const engine = serve({
    repos: reposToAdd(args.rest),
    port: args.port,
    agent: args.flag('agent'),
    open: args.flags.has('open'),
  })

  const stop = async () => {
    await Promise.race([engine.usage.flush().catch(() => {}), wait(LAST_EVENTS_MS)])
    process.exit(0)
  }
  process.once('SIGINT', stop)
  process.once('SIGTERM', stop)

  try {
    const port = await engine.ready
    if (process.stdout.isTTY) console.log(`Quillo is at http://localhost:${port} · Ctrl-C stops it.`)
  } catch (error) {
    if (!(error instanceof PortTaken)) throw error
    if (await addToRunning(args)) process.exit(0)
    console.error(`[quillmap] ${error.message}`)
    // With an error status, the service manager would restart the engine every few seconds.
    process.exit(process.env.QUILLMAP_SERVICE ? 0 : 1)
  }
  // From now on, a failed background task must not end the engine.
  process.on('unhandledRejection', (error) => console.error('[quillmap]', error))
}

/** Adds the given folders to the engine that runs at this port. Returns false if there are none or it fails. */
async function addToRunning({ rest, port, flags }: Args): Promise<boolean> {
  const engine = findEngine()
  if (rest.length === 0 || engine?.port !== port) return false
  const repos = rest.map((folder) => mainCheckout(worktreeAround(folder)))
  const replies = repos.map((path) => postToEngine(engine, engineUrl('POST /api/repos'), { path }, ADD_MS))
  const isDone = await Promise.all(replies).then(
    (all) => all.every(({ status }) => status === 200),
    () => false,
  )
  if (!isDone) return false
  console.log(`Quillo runs at http://localhost:${port} already, and watches ${repos.join(', ')} there.`)
  if (flags.has('open')) openWithSystem(`http://localhost:${port}`)
  return true
}

/** Returns the worktrees of the given folders. On a first start without any, returns that of the current folder. */
function reposToAdd(named: readonly string[]): string[] {
  if (named.length > 0) return named.map(worktreeAround)
  if (loadRepos().length > 0) return []
  try {
    return [repoRoot(process.cwd())]
  } catch {
    return []
  }
}

/**
 * Copies the console's output to the log for problem reports, unless the background service or the desktop app already
 * does. Outside a terminal, adds the time to each message.
 */
function keepLog(): void {
  const file = home('server.log')
  const isKept = process.env.QUILLMAP_LOGGED !== undefined || isOutput(file)
  const keep = (line: string) => {
    if (isKept) return
    attempt(() => {
      mkdirSync(home(), { recursive: true })
      appendFileSync(file, `${line}\n`)
    })
  }
  for (const level of ['log', 'warn', 'error'] as const) {
    const write = console[level].bind(console)
    console[level] = (...parts) => {
      const line = `${new Date().toISOString()} ${format(...parts)}`
      keep(cleanText(line))
      if (process.stdout.isTTY) write(...parts)
      else write(line)
    }
  }
  process.on('uncaughtExceptionMonitor', (error) => keep(`${new Date().toISOString()} ${error.stack}`))
}

/** Whether our output is redirected to this file. */
function isOutput(file: string): boolean {
  const kept = attempt(() => statSync(file))
  const output = attempt(() => fstatSync(process.stdout.fd))
  return kept !== undefined && kept.ino === output?.ino && kept.dev === output.dev
}
