import { lastAgentTurn } from '../../../common/last-agent-turn.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { pageApi } from '../../core/engine/page-api.ts'
import { batch, isWatched } from '../../core/notices.ts'
import { commentById, prefsState } from '../../core/state/state.ts'
import { openFileAt } from '../../review/model/selection.ts'
import { needsAnswer } from '../../review/model/thread-state.ts'
import { stripAgentTags } from '../../text/agent-tags.ts'
import { notificationsOn } from '../open/old-and-new.ts'
import { notify } from './notify.ts'
import { type Answer, answerNotice } from './texts.ts'
import { tellThatWaits } from './waiting-changes.ts'

/** The number of new answers by change id. */
const answerCounts = new Map<string, number>()

const tellAnswers = batch<Answer>((answers) => {
  const { title, body } = answerNotice(answers)
  const { change, comment } = answers[0]!
  const isMessage = comment.source?.kind === 'message'
  notify(title, body, isMessage ? `${change.id}#agent` : change.id, () => {
    // The code may have moved to another line in the meantime.
    const { file, line } = commentById(comment.id)?.target ?? comment.target
    if (!isMessage && file) openFileAt(file, line, { compose: false })
  })
})

/** Notifies the user when agents answer comments. */
export function watchAnswers(changes: readonly WorkItem[]): void {
  for (const change of changes) {
    const count = change.newAnswers ?? 0
    const before = answerCounts.get(change.id) ?? count
    answerCounts.set(change.id, count)
    if (count > before && notificationsOn() && prefsState.prefs.notifications) void tellNewestAnswer(change)
  }
}

async function tellNewestAnswer(change: WorkItem): Promise<void> {
  const comments = await pageApi.comments(change.id).catch(() => [])
  const answers = comments.flatMap((comment) => {
    const turn = comment.unseen && lastAgentTurn(comment)
    return turn ? [{ change, comment, turn, text: stripAgentTags(turn.text || comment.text) }] : []
  })
  const [newest] = answers.sort((a, b) => (a.turn.at < b.turn.at ? 1 : -1))
  // An agent's question isn't an answer but needs one, so it has another notification.
  if (newest && needsAnswer(newest.comment)) tellThatWaits(change)
  else if (newest && !(isWatched(change.id) && isInSight(newest.comment.id))) tellAnswers(newest)
}

/** Whether at least a part of the comment's card is visible. */
function isInSight(id: string): boolean {
  return [...document.querySelectorAll(`.tcard[data-cid="${CSS.escape(id)}"]`)].some((card) => {
    const { top, bottom, height } = card.getBoundingClientRect()
    return height > 0 && bottom > 0 && top < innerHeight
  })
}
