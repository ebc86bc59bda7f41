import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { ChangesReply } from '../../../common/records/work.ts'
import { engineFile, findEngine } from '../../../src/base/state/engine-client.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { statusOf } from '../input/git-status.ts'
import type { Row } from '../input/row.ts'

export const engineStart: Row = {
  name: 'engine start to the list of 41 changes',
  against: '`git status` in the same folders, four at a time',
  async measure({ busy, large, worktrees }) {
    const program = join(PKG_ROOT, 'dist/bin/quillmap.js')
    const engine = spawn(process.execPath, [program, 'up', busy, large, '--port', '0'], { stdio: 'ignore' })
    while ((await listed()) < worktrees.length + 1) await wait(5)
    // The next run must not mistake this engine for its own.
    engine.kill('SIGKILL')
    rmSync(engineFile())
  },
  unavoidable: ({ large, worktrees }) => statusOf([large, ...worktrees]),
}

async function listed(): Promise<number> {
  const engine = findEngine()
  if (!engine) return 0
  const headers = { 'x-quillmap-token': engine.token }
  const reply = await fetch(`http://127.0.0.1:${engine.port}/api/sessions`, { headers })
  return ((await reply.json()) as ChangesReply).sessions.length
}
