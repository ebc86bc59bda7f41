import { changesBetween, worktreeState } from '../../../src/comments/worktree-snapshots.ts'
import { git, gitSync } from '../../../src/git/run/run-git.ts'
import type { Row } from '../input/row.ts'

const BASE = 'refs/heads/main'

/** Every agent that claims comments waits for this. */
export const stateAgain: Row = {
  name: 'the state of 500 changed files, measured again',
  against: 'the two listings it is made of',
  async measure({ large }) {
    await worktreeState(large, BASE)
  },
  async unavoidable({ large }) {
    await Promise.all([
      git(large, ['diff', '--name-only', '-z', BASE, '--'], { onFailure: 'empty' }),
      git(large, ['ls-files', '--others', '--exclude-standard', '-z'], { onFailure: 'empty' }),
    ])
  },
}

export const answerMeasured: Row = {
  name: 'line counts of an answer that touched 300 files',
  against: '`git diff --numstat` of the whole change',
  async measure({ large }) {
    const paths = gitSync(large, ['diff', '--name-only', '-z', BASE, '--']).split('\0').slice(0, 300)
    await changesBetween(large, BASE, {}, Object.fromEntries(paths.map((path) => [path, 'changed'])))
  },
  async unavoidable({ large }) {
    await git(large, ['diff', '--numstat', '-z', BASE, '--'], { onFailure: 'empty' })
  },
}
