import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { PKG_ROOT } from '../../src/base/home.ts'
import { runProgram } from '../../src/base/programs.ts'
import { file, readComments, save } from '../../src/comments/comment-file.ts'
import { commentsOf } from './comments-at-rest.ts'
import type { Row } from './row.ts'

// One alone differs too much from the next.
const TIMES = 10

const PROGRAM = join(PKG_ROOT, 'dist/bin/quillmap.js')

async function run(args: readonly string[], options: Parameters<typeof runProgram>[2] = {}): Promise<void> {
  for (let n = 0; n < TIMES; n++) {
    const { ok, reason } = await runProgram(process.execPath, args, options)
    if (!ok) throw new Error(reason)
  }
}

const bareStart = { against: `${TIMES} of \`node -e 0\``, unavoidable: () => run(['-e', '0']) }

export const hookRuns: Row = {
  name: `${TIMES} runs of the hook that agents run after every tool they use`,
  async measure({ folder }) {
    const server = createServer((_request, response) => response.end('{}')).listen(0, '127.0.0.1')
    await new Promise((resolve) => server.once('listening', resolve))
    const state = join(folder, 'hook')
    mkdirSync(state, { recursive: true })
    const { port } = server.address() as AddressInfo
    writeFileSync(join(state, 'server.json'), JSON.stringify({ port, token: 'token' }))
    const input = JSON.stringify({ hook_event_name: 'PostToolUse', session_id: 'one', cwd: folder })
    await run([PROGRAM, 'hook', 'claude'], { input, env: { ...process.env, QUILLMAP_HOME: state } })
    server.close()
  },
  ...bareStart,
}

export const replies: Row = {
  name: `${TIMES} agents' replies among 120 comments`,
  async measure({ worktrees: [worktree = ''] }) {
    if (!existsSync(file(worktree))) save(worktree, commentsOf(120))
    const [comment] = readComments(worktree)
    await run([PROGRAM, 'reply', comment!.id, '--note', 'It keeps the order.'], { cwd: worktree })
  },
  ...bareStart,
}
