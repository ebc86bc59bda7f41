import { toPrompt } from '../../comments/agent-texts.ts'
import { readComments } from '../../comments/comment-file.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import { RunLog } from '../runs/agent-run.ts'
import type { WorktreeRuns } from '../runs/worktree-runs.ts'

/** Runs the user's own agent command with the open comments as its input. The worktree must not be busy. */
export function runOwnCommand(runs: WorktreeRuns, change: WorktreeSession, command: string): void {
  const log = new RunLog(`$ ${command}\n`)
  const prompt = () => toPrompt(readComments(change.path))
  void runs.runExclusively(change, log, prompt, async (input) => {
    const { code } = await runs.run(change, log, { program: 'sh', args: ['-c', command], input })
    return { state: code === 0 ? 'done' : 'failed', code }
  })
}
