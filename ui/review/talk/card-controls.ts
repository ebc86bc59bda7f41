import { isAsk } from '../../../common/is-ask.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { redrawPane, renderAll } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { commentById, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { byId } from '../../kit/markup/elements.ts'
import { focusEnd } from '../../kit/move-focus.ts'
import { copyText } from '../../kit/toast.ts'
import { toggle } from '../../kit/toggle.ts'
import { stripAgentTags } from '../../text/agent-tags.ts'
import { higherLayers } from '../higher-layers.ts'
import { scrollIntoPane } from '../model/scroll.ts'
import { chooseComments, nodeById, openFileAt } from '../model/selection.ts'
import { isMessage } from '../model/thread-state.ts'
import { openAgentTab } from './agent-tab.ts'
import { threadText } from './cards/thread-card.ts'
import { deleteComment, markCommentsSeen, setCommentStatus, toggleUrgent } from './sending/comment-actions.ts'
import { noteTyped, replyBox } from './sending/drafts.ts'
import { sendReply } from './sending/messages.ts'
import { openParts, threadsState } from './sending/state.ts'

const cardOf = (id: string) => byId('pane').querySelector<HTMLElement>(`.tcard[data-cid="${CSS.escape(id)}"]`)

export function startReply(id: string): void {
  const comment = commentById(id)
  // Questions have answers instead of replies, which are sent in another way.
  if (!comment || isAsk(comment)) return
  openParts.threads.add(id)
  threadsState.replying = id
  threadsState.cardMenu = null
  redrawPane()
  const field = focusEnd('rtext')
  if (field) scrollIntoPane(field.closest('.reply')!)
}

/** Closes the reply field, but keeps its text. */
export function cancelReply(): void {
  threadsState.replying = null
  redrawPane()
}

/** Shows a comment in its place, and moves the focus there. */
export function openThread(id: string): void {
  const comment = commentById(id)
  if (!comment) return
  openParts.threads.add(id)
  higherLayers.showPane()
  showPlace(comment)
  const card = cardOf(id)
  if (!card) return
  scrollIntoPane(card)
  card.focus({ preventScroll: true })
}

function showPlace(comment: Comment): void {
  const { file, line } = comment.target
  if (isMessage(comment)) openAgentTab(false)
  else if (file && (nodeById(`file:${file}`) || (pageState.analysis && filesByPath(pageState.analysis).has(file)))) {
    openFileAt(file, line, { compose: false })
  } else if (!cardOf(comment.id)) {
    chooseComments()
    renderAll()
  }
}

const cardMenu: Layer = {
  el: () => document.getElementById('cardMenu'),
  button: '[data-cmenu]',
  close() {
    Object.assign(threadsState, { cardMenu: null, confirmDelete: false })
    redrawPane()
  },
}

/** Redraws the menu with other items, and focuses the first one. */
function drawMenu(): void {
  redrawPane()
  cardMenu.el()?.querySelector('button')?.focus({ preventScroll: true })
}

function openCardMenu(id: string): void {
  if (!id) {
    closeLayer(cardMenu)
    return
  }
  Object.assign(threadsState, { cardMenu: id, confirmDelete: false })
  drawMenu()
  openLayer(cardMenu)
}

const foldings: [attribute: string, set: Set<string>][] = [
  ['thread', openParts.threads],
  ['turns', openParts.turns],
  ['progress', openParts.progress],
  ['chgopen', openParts.changeLists],
]

export function startCardControls(): void {
  for (const [name, set] of foldings) {
    on('click', `[data-${name}]`, ({ dataset }) => {
      toggle(set, dataset[name]!)
      redrawPane()
    })
  }
  on('click', '[data-gfrom]', ({ dataset }) => {
    reviewState.agentShots = false
    openThread(dataset.gfrom!)
  })
  on('click', '[data-open-thread]', ({ dataset }) => openThread(dataset.openThread!))
  on('click', '#markAllSeen', () => {
    void markCommentsSeen(pageState.comments.flatMap(({ id, unseen }) => (unseen ? id : [])))
  })

  on('input', '#rtext', (field) => {
    const { replying } = threadsState
    if (replying) noteTyped(replyBox(replying), (field as HTMLTextAreaElement).value)
    scrollIntoPane(field.closest('.reply')!)
  })
  on('click', '[data-reply]', ({ dataset }) => startReply(dataset.reply!))
  on('click', '#rcancel', cancelReply)
  on('click', '#rsend', () => void sendReply())

  on('click', '[data-status]', ({ dataset }) => {
    void setCommentStatus(dataset.status!, dataset.to as Comment['status'])
  })
  on('click', '[data-urgent]', ({ dataset }) => void toggleUrgent(dataset.urgent!))
  on('click', '[data-tcopy]', ({ dataset }) => {
    const [id, at] = dataset.tcopy!.split('|')
    const turn = commentById(id!)?.turns?.find((each) => each.at === at)
    if (turn) void copyText(stripAgentTags(turn.text).trim(), 'Copied')
  })
  on('click', '[data-cmenu]', ({ dataset }) => openCardMenu(dataset.cmenu!))
  on('click', '[data-ccopy]', ({ dataset }) => {
    const comment = commentById(dataset.ccopy!)
    closeLayer(cardMenu)
    if (comment) void copyText(threadText(comment), 'Copied')
  })
  on('click', '[data-cdelask]', () => {
    threadsState.confirmDelete = true
    drawMenu()
  })
  on('click', '[data-cdel]', ({ dataset }) => {
    closeLayer(cardMenu)
    void deleteComment(dataset.cdel!)
  })
}
