import { engineUrl } from '../../../../common/engine-api.ts'
import { isAsk } from '../../../../common/is-ask.ts'
import { openChange } from '../../../core/engine/page-api.ts'
import { postJson } from '../../../core/engine/requests.ts'
import { commentById, exportedPage, pageState } from '../../../core/state/state.ts'
import { toast } from '../../../kit/toast.ts'
import { questionAnswers } from '../sending/answers.ts'
import { askEngine, reloadComments, sendOnce } from '../sending/requests.ts'
import { begunAnswers, keepAnswers } from '../sending/state.ts'

/** Sends the user's answers to an agent's question, once all of its parts are answered. */
export async function sendAnswer(id: string): Promise<void> {
  const comment = commentById(id)
  if (!comment || !isAsk(comment) || !reachesAgents()) return
  const answers = questionAnswers(comment.source, begunAnswers(id))
  if (!answers.every(Boolean)) return
  await sendOnce(id, async () => {
    const { openId } = pageState
    const url = engineUrl('POST /api/comments/:id/answer', { ...openChange(), id })
    const { ok, status, error } = await postJson(url, { answers }, "Couldn't send the answer")
    if (ok) keepAnswers(id, undefined)
    else toast(status === 409 ? 'Already answered' : error!)
    await reloadComments(openId!)
  })
}

/** Shows a message in an exported page, because it has no engine that the agent could get the answer from. */
function reachesAgents(): boolean {
  if (exportedPage) toast('Answering a question needs the live app (quillmap up)')
  return !exportedPage
}

/** Dismisses a question, or restores it if `on` is false. */
export async function dismissQuestion(id: string, on: boolean, changeId = pageState.openId): Promise<void> {
  if (!reachesAgents()) return
  const done = (_: unknown, isOpen: boolean) => {
    keepAnswers(id, undefined)
    const undo = { label: 'Undo', run: () => void dismissQuestion(id, false, changeId) }
    if (on && isOpen) toast('Question dismissed', undo)
  }
  const failed = on ? "Couldn't dismiss the question" : "Couldn't bring the question back"
  await askEngine('POST /api/comments/:id/dismiss', { id, body: { on }, failed, done, change: changeId })
}
