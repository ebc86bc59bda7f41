import { fill, ports } from '../../core/ports.ts'
import * as actions from './actions.ts'
import {
  agentTabAvailable,
  drawAgentList,
  openAgentTab,
  renderAgentTab,
  sendAgentMessage,
  startAgentTab,
} from './agent-tab.ts'
import { fixAction, recipients, sendToNow } from './agents.ts'
import { renderAgentsMenu } from './agents-menu.ts'
import { aroundNow } from './around.ts'
import { cancelReply, openThread, startCardControls, startReply } from './card-controls.ts'
import { cancelComposer, composerShown, focusComposer, renderComposer, startComposer } from './composer.ts'
import { startConfirm } from './confirm.ts'
import { addRequest, composerBox } from './drafts.ts'
import { copyPrompt, dispatchToAgent, promptLinksHtml, startPrompt } from './prompt.ts'
import { startQuestionControls } from './question-controls.ts'
import { watchUnseenCards } from './seen.ts'
import { agentSendAction } from './send-action.ts'
import { choice } from './state.ts'
import { commentsSummary, treeCommentMark, unseenCountText } from './summary.ts'
import { renderThreadCard, threadFolded } from './thread-card.ts'
import { agentNameOf, isMessage, lastAgentTurn, needsAnswer, threadState } from './thread-state.ts'

/** Puts conversations with agents in place. */
export function startTalk(): void {
  startComposer()
  startPrompt()
  startConfirm()
  startCardControls()
  startQuestionControls()
  startAgentTab()
  fill('review', {
    addComment: (first) => void actions.addComment(first),
    focusComposer,
    startReply,
    cancelReply,
    sendReply: () => void actions.sendReply(),
    setCommentStatus: (id, status) => void actions.setCommentStatus(id, status),
    markCommentsSeen: (ids) => void actions.markCommentsSeen(ids),
    openThread,
    copyPrompt: () => void copyPrompt(),
    dispatchToAgent: () => void dispatchToAgent(),
    sendWaitingNow: (key) => void actions.sendWaitingNow(key),
    agentTabAvailable,
    openAgentTab,
    agentSendAction: () => agentSendAction(),
    sendAgentMessage: (alt) => void sendAgentMessage(alt),
    renderAgentsMenu,
    fixAction() {
      const who = recipients()
      return fixAction(sendToNow(choice().sendTo, who), who)
    },
    addRequest: (request, place) => addRequest(composerBox(place), request),
    renderComposer,
    renderAgentTab,
    drawTalk() {
      drawAgentList()
      watchUnseenCards()
    },
    isMessage,
    needsAnswer,
    lastAgentTurn,
    agentNameOf: (comment) => agentNameOf(comment, aroundNow().agents),
    threadState: (comment) => threadState(comment, aroundNow()),
    treeCommentMark,
    commentsSummary,
    unseenCountText,
    renderThreadCard: (comment, outdated, look) => renderThreadCard(comment, { ...look, outdated }),
    threadFolded,
    promptLinksHtml,
  })
  ports.review.closing.composer = { isOpen: composerShown, close: cancelComposer }
}
