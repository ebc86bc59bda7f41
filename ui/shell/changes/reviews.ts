import { engineUrl } from '../../../common/engine-api.ts'
import { currentRepo } from '../../core/change/changes.ts'
import { postJson } from '../../core/engine/requests.ts'
import { redraw } from '../../core/state/redraw.ts'
import { listFlags, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { plural } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { applyChanges } from '../open/bookkeeping.ts'

/** The projects of the reviews by label, for retries. */
const projects = new Map<string, string | undefined>()

export function startReviews(): void {
  on('click', '#sessions [data-retry]', ({ dataset }) => void startReview(dataset.retry!, projects.get(dataset.retry!)))
  on('click', '#sessions [data-dismiss]', ({ dataset }) => {
    listFlags.failedReviews.delete(dataset.dismiss!)
    redraw('list')
  })
  on('click', '#sessions [data-cancel]', ({ dataset }) => cancelReview(dataset.cancel!))
  on('click', '#sessions [data-refresh]', ({ dataset }) => void refreshReview(dataset.refresh!))
  on('click', '#sessions [data-remove]', ({ dataset }) => {
    if (confirm(removalQuestion(dataset.remove!))) void removeReview(dataset.remove!)
  })
}

/** Agents leave their edits in a review's checkout uncommitted. */
function removalQuestion(id: string): string {
  const changed = pageState.changes.find((change) => change.id === id)?.changed
  const lost = changed ? ` The uncommitted edits of ${plural(changed, 'file')} there will be lost.` : ''
  return `Remove this review and delete its checkout?${lost}`
}

/** Checks out a branch or pull request in a separate folder. Events report the progress. */
export async function startReview(ref: string, repo = currentRepo()): Promise<void> {
  const label = ref.trim()
  const { failedReviews, pendingReviews } = listFlags
  failedReviews.delete(label)
  projects.set(label, repo)
  pendingReviews.set(label, { label, stage: 'fetching' })
  redraw('list')
  const { error } = await postJson(engineUrl('POST /api/review'), { ref: label, repo })
  if (!error) return
  pendingReviews.delete(label)
  failedReviews.set(label, error)
  redraw('list')
}

function cancelReview(label: string): void {
  void postJson(engineUrl('POST /api/review/cancel'), { ref: label })
  listFlags.pendingReviews.delete(label)
  redraw('list')
}

/** Events report the progress. */
async function refreshReview(id: string): Promise<void> {
  const { error } = await postJson(engineUrl('POST /api/review/refresh', { s: id }))
  if (error) toast(error)
}

async function removeReview(id: string): Promise<void> {
  const { removing } = listFlags
  // The engine may send the new list before its answer.
  removing.add(id)
  try {
    const { error } = await postJson(engineUrl('POST /api/review/remove', { s: id }))
    toast(error ?? 'Review removed')
    // If the review was open, this opens another change.
    if (!error) await applyChanges()
  } finally {
    removing.delete(id)
  }
}
