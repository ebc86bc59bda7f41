import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { ChangesReply } from '../../../common/records/work.ts'
import { engineFile, findEngine } from '../../../src/base/state/engine-client.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { statusOf } from '../input/git-status.ts'
import { startEngine } from '../input/own-process.ts'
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

/** Long enough to find, analyze and watch all worktrees. */
const START_MS = 8000
let starts = 0

export const startLoad: Row = {
  name: 'the processor time of the first 8 seconds, with 40 worktrees',
  async measure({ folder, busy }) {
    const engine = startEngine(join(folder, `start-${++starts}`), [busy])
    await wait(START_MS)
    const used = engine.processorMs()
    engine.stop()
    return used
  },
  against: 'what it should stay below',
  unavoidable: async () => 1000,
}

async function listed(): Promise<number> {
  const engine = findEngine()
  if (!engine) return 0
  const headers = { 'x-quillmap-token': engine.token }
  const reply = await fetch(`http://127.0.0.1:${engine.port}/api/sessions`, { headers })
  return ((await reply.json()) as ChangesReply).sessions.length
}
