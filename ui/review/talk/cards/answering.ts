import { sessionQuery } from '../../../core/engine/page-api.ts'
import { postJson } from '../../../core/engine/requests.ts'
import { commentById, exportedPage, pageState } from '../../../core/state/state.ts'
import { toast } from '../../../kit/toast.ts'
import { isAsk } from '../../model/thread-state.ts'
import { questionAnswers } from '../sending/answers.ts'
import { askEngine, reloadComments, sendOnce } from '../sending/requests.ts'
import { begunAnswers, keepAnswers } from '../sending/state.ts'

/** Answers an agent's question with what the person has chosen and written. */
export async function sendAnswer(id: string): Promise<void> {
  const comment = commentById(id)
  if (!comment || !isAsk(comment) || !reachesAgents()) return
  const answers = questionAnswers(comment.source, begunAnswers(id))
  if (!answers.every(Boolean)) return
  await sendOnce(id, async () => {
    const { openId } = pageState
    const { ok, status } = await postJson(`/api/comments/${id}/answer${sessionQuery()}`, { answers })
    if (ok) keepAnswers(id, undefined)
    else toast(status === 409 ? 'Already answered' : "Couldn't send the answer")
    await reloadComments(openId!)
  })
}

/** The agent waits for its answer at the engine, which a saved page doesn't have. */
function reachesAgents(): boolean {
  if (exportedPage) toast('Answering a question needs the live app (quillmap up)')
  return !exportedPage
}

/** Puts a question away, or brings it back. */
export async function dismissQuestion(id: string, on: boolean, changeId = pageState.openId): Promise<void> {
  if (!reachesAgents()) return
  const done = (_: unknown, isOpen: boolean) => {
    keepAnswers(id, undefined)
    const undo = { label: 'Undo', run: () => void dismissQuestion(id, false, changeId) }
    if (on && isOpen) toast('Question dismissed', undo)
  }
  const failed = on ? "Couldn't dismiss the question" : "Couldn't bring the question back"
  await askEngine(`/${id}/dismiss`, { body: { on }, failed, done, change: changeId })
}
