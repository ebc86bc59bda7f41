import { fill, ports } from '../../core/ports.ts'
import { addComment, deleteComment, sendReply, setCommentStatus } from './actions.ts'
import { fixAction, recipients, sendToNow } from './agents.ts'
import { cancelComposer, composerOpen, focusComposer, renderComposer, startComposer } from './composer.ts'
import { addRequest, composerBox } from './drafts.ts'
import { copyPrompt, dispatchToAgent, promptLinksHtml, startPrompt } from './prompt.ts'
import { choice } from './state.ts'

/** Puts conversations with agents in place. */
export function startTalk(): void {
  startComposer()
  startPrompt()
  fill('review', {
    addComment: (first) => void addComment(first),
    focusComposer,
    sendReply: () => void sendReply(),
    setCommentStatus: (id, status) => void setCommentStatus(id, status),
    deleteComment: (id) => void deleteComment(id),
    fixAction() {
      const who = recipients()
      return fixAction(sendToNow(choice().sendTo, who), who)
    },
    addRequest: (request, place) => addRequest(composerBox(place), request),
    renderComposer,
    copyPrompt: () => void copyPrompt(),
    dispatchToAgent: () => void dispatchToAgent(),
    promptLinksHtml,
  })
  ports.review.closing.composer = { isOpen: composerOpen, close: cancelComposer }
}
