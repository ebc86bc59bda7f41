import { toPrompt } from '../../comments/agent-texts.ts'
import { readComments } from '../../comments/comment-file.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { RunLog } from '../runs/agent-run.ts'
import type { WorktreeRuns } from '../runs/worktree-runs.ts'

/** Runs the user's own agent command with the open comments as its input. The worktree must not be busy. */
export function dispatch(runs: WorktreeRuns, session: WorktreeSession, command: string): void {
  const log = new RunLog(`$ ${command}\n`)
  const prompt = () => toPrompt(readComments(session.path))
  void runs.occupy(session, log, prompt, async (input) => {
    const { code } = await runs.run(session, log, { program: 'sh', args: ['-c', command], input })
    return { state: code === 0 ? 'done' : 'failed', code }
  })
}
