import { engineUrl } from '../../../common/engine-api.ts'
import type { MainUpdate } from '../../../common/records/work.ts'
import { postJson } from '../../core/engine/requests.ts'
import { redraw } from '../../core/state/redraw.ts'
import { listFlags } from '../../core/state/state.ts'
import { toast } from '../../kit/toast.ts'

/** Updates the main branch of every project from its origin, and shows the result. */
export async function fetchMain(): Promise<void> {
  listFlags.fetchingMain = true
  redraw('list')
  const { repos, error } = await postJson(engineUrl('POST /api/update-main'))
  toast(repos && !error ? updateText(repos) : `Couldn't update main: ${error}`)
  listFlags.fetchingMain = false
  redraw('list')
}

/** Returns a sentence about the result of updating the main branches. */
export function updateText(repos: readonly MainUpdate[]): string {
  const failed = repos.filter((repo) => repo.error)
  const moved = repos.filter((repo) => !repo.error && repo.from !== repo.to)
  const moves = moved.map(({ repo, branch, from, to }) => `${repo} ${branch} ${from} → ${to}`)
  const sentences = [
    moves.length > 0 && `Updated ${moves.join(', ')}.`,
    moves.length === 0 && failed.length < repos.length && 'main is already up to date.',
    failed.length > 0 && `Couldn't update ${failed.map(({ repo, error }) => `${repo} (${error})`).join(', ')}.`,
  ]
  return sentences.filter(Boolean).join(' ') || 'No repository with an origin to update.'
}
