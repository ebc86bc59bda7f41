import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { runProgram } from '../../../src/base/programs/programs.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { commentFile, readComments, saveComments } from '../../../src/comments/comment-file.ts'
import { commentsOf } from '../engine/comments-at-rest.ts'
import type { Row } from '../input/row.ts'

// The times of single runs vary too much.
const TIMES = 10

const PROGRAM = join(PKG_ROOT, 'dist/bin/quillmap.js')

async function run(args: readonly string[], options: Parameters<typeof runProgram>[2] = {}): Promise<void> {
  for (let n = 0; n < TIMES; n++) {
    const { ok, reason } = await runProgram(process.execPath, args, options)
    if (!ok) throw new Error(reason)
  }
}

const bareStart = { against: `${TIMES} of \`node -e 0\``, unavoidable: () => run(['-e', '0']) }

/** Runs the program next to an engine that responds immediately. */
async function runBesideEngine(folder: string, args: readonly string[], input?: string): Promise<void> {
  const server = createServer((_request, response) => response.end('{}')).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  const state = join(folder, 'beside-engine')
  mkdirSync(state, { recursive: true })
  const { port } = server.address() as AddressInfo
  writeFileSync(join(state, 'server.json'), JSON.stringify({ port, token: 'token' }))
  await run([PROGRAM, ...args], { input, env: { ...process.env, QUILLMAP_HOME: state } })
  server.close()
}

export const hookRuns: Row = {
  name: `${TIMES} runs of the hook that agents call after every tool`,
  measure({ folder }) {
    const input = JSON.stringify({ hook_event_name: 'PostToolUse', session_id: 'one', cwd: folder })
    return runBesideEngine(folder, ['hook', 'claude'], input)
  },
  ...bareStart,
}

export const pings: Row = {
  name: `${TIMES} pings of a running engine`,
  measure: ({ folder }) => runBesideEngine(folder, ['notify', '--agent', 'codex']),
  ...bareStart,
}

export const helps: Row = {
  name: `${TIMES} runs of quillmap help`,
  measure: () => run([PROGRAM, 'help']),
  ...bareStart,
}

export const replies: Row = {
  name: `${TIMES} agents' replies among 120 comments`,
  async measure({ worktrees: [worktree = ''] }) {
    if (!existsSync(commentFile(worktree))) saveComments(worktree, commentsOf(120))
    const [comment] = readComments(worktree)
    await run([PROGRAM, 'reply', comment!.id, '--note', 'It keeps the order.'], { cwd: worktree })
  },
  ...bareStart,
}
