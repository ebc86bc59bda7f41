import { canBeWoken } from '../../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../../common/records/agents.ts'
import type { Comment } from '../../../../common/records/comments.ts'
import { openExplain } from '../../../aids/explain/explain.ts'
import { loadStory } from '../../../aids/story/store.ts'
import { explainTarget } from '../../../aids/story/strip.ts'
import { openWalkthrough } from '../../../aids/walks/walking/opening.ts'
import { canWalk, changeOpen, currentChange } from '../../../core/change/changes.ts'
import { shortcutKeys } from '../../../core/shortcuts.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { renderAll } from '../../../core/state/redraw.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { exportedPage, marks, pageState } from '../../../core/state/state.ts'
import { setViewed, viewedState } from '../../../core/viewed.ts'
import { isGenerated } from '../../../kit/pieces/vocabulary.ts'
import { toast } from '../../../kit/toast.ts'
import { gotoAttention } from '../../../review/attention/attention.ts'
import { explainSelectedLines } from '../../../review/lines/why.ts'
import { currentDiff } from '../../../review/model/scroll.ts'
import { setSelectionPath } from '../../../review/model/selection.ts'
import { agentTabAvailable, openAgentTab } from '../../../review/talk/agent-tab.ts'
import { copyPrompt, dispatchToAgent } from '../../../review/talk/prompt.ts'
import { markCommentsSeen } from '../../../review/talk/sending/comment-actions.ts'
import { copyUnsent, unsentTexts } from '../../../review/talk/unsent.ts'
import { sendWaitingNow } from '../../../review/talk/waiting.ts'
import { stepFile } from '../../../shell/files/steps/file-steps.ts'
import type { Command } from './command.ts'

/** Commands for reviewing the open change. */
export function reviewCommands(): Command[] {
  const { openId, comments } = pageState
  const live = !exportedPage
  const open = changeOpen()
  const files = open ? pageState.analysis!.files : []
  const marked = Object.keys(marks.viewed[openId ?? ''] ?? {})
  const viewed = open ? marked.filter((path) => viewedState(path) === 'viewed').length : 0
  const { story } = aidsState
  const hasStory = open && live && story !== null
  const explained = live && open ? explainTarget() : undefined
  const hasOpenComment = open && comments.some((comment) => comment.status === 'open')
  const agentCommand = open ? pageState.analysis!.agentCommand : null
  const waitingAgent = agentToSendTo()
  const unseen = comments.filter((comment) => comment.unseen).map((comment) => comment.id)
  return [
    {
      id: 'next',
      label: 'Next issue or comment',
      key: shortcutKeys('next'),
      when: open,
      run: () => gotoAttention(1),
    },
    {
      id: 'nextUnviewed',
      label: 'Next unviewed file',
      key: shortcutKeys('walkNext'),
      when: files.some((file) => !isGenerated(file) && viewedState(file.path) !== 'viewed'),
      run: () => stepFile(1, true),
    },
    {
      id: 'regen',
      label: 'Regenerate AI summaries',
      keywords: 'story refresh rewrite',
      when: hasStory,
      run() {
        void loadStory(openId!, true)
        toast('Rewriting the summaries')
      },
    },
    {
      id: 'allViewed',
      label: 'Mark all files viewed',
      when: viewed < files.length,
      run: () =>
        void setViewed(
          files.map(({ path }) => path),
          true,
        ),
    },
    {
      id: 'noneViewed',
      label: 'Mark all files unviewed',
      when: viewed > 0,
      run: () => void setViewed(marked, false),
    },
    {
      id: 'explainFile',
      label: 'Why? · whole file',
      when: typeof explained === 'string',
      run: () => openExplain(),
    },
    {
      id: 'explainChange',
      label: 'Why? · whole change',
      when: explained === null,
      run: () => openExplain(),
    },
    { id: 'tour', label: 'Walk me through the change', when: canWalk(), run: () => void openWalkthrough() },
    {
      id: 'why',
      label: 'Why? · selected lines',
      when: live && currentDiff() !== null,
      run: () => explainSelectedLines(),
    },
    {
      id: 'shots',
      label: 'Show screenshots',
      when: comments.some(hasImages) && agentTabAvailable(),
      run() {
        reviewState.agentShots = true
        openAgentTab(false)
      },
    },
    {
      id: 'writeNow',
      label: 'Write summaries now',
      when: hasStory && story.state !== 'working' && !aidsState.storyOff,
      run: () => void loadStory(openId!, true),
    },
    {
      id: 'answersSeen',
      label: 'Mark answers seen',
      when: open && unseen.length > 0,
      run() {
        void markCommentsSeen(unseen)
        renderAll()
      },
    },
    {
      id: 'commentChange',
      label: 'Message the agent',
      keywords: 'comment on this change ask steer agent',
      when: agentTabAvailable(),
      run: () => openAgentTab(true),
    },
    {
      id: 'copyPrompt',
      label: 'Copy comments as prompt',
      when: hasOpenComment,
      run: () => void copyPrompt(),
    },
    {
      id: 'copyUnsent',
      label: 'Copy unsent text',
      keywords: 'draft written lost comment reply message',
      when: unsentTexts().length > 0,
      run: () => copyUnsent(unsentTexts()),
    },
    {
      id: 'dispatch',
      label: `Run ${agentCommand?.trim() || 'agent command'}`,
      keywords: 'agent command',
      when: live && hasOpenComment && Boolean(agentCommand),
      run: () => void dispatchToAgent(),
    },
    {
      id: 'sendNow',
      label: `Send queued comments to ${waitingAgent?.name || 'the agent'} now`,
      when: live && waitingAgent !== undefined,
      run: () => void sendWaitingNow(waitingAgent!.key),
    },
    {
      id: 'showDismissed',
      label: 'Show dismissed issues',
      when: open && Boolean(marks.dismissed[openId!]?.length),
      run() {
        setSelectionPath([])
        reviewState.showDismissed = true
        renderAll()
      },
    },
  ]
}

const hasImages = ({ images, turns = [] }: Comment) =>
  [images, ...turns.map((turn) => turn.images)].some((some) => some?.length)

/** Returns the first idle agent that can be resumed and has waiting comments. */
function agentToSendTo(): AgentSession | undefined {
  const waiting = changeOpen()
    ? pageState.comments.filter((comment) => comment.status === 'open' && !comment.delivered)
    : []
  return currentChange()?.agents.find(
    ({ key, kind, state }) =>
      state === 'idle' && canBeWoken(kind) && waiting.some((comment) => !comment.to || comment.to === key),
  )
}
