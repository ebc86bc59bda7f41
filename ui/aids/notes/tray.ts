import { canBeWoken } from '../../../common/agent-kinds.ts'
import { currentAgent } from '../../core/change/changes.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { plural } from '../../kit/pieces/text.ts'
import { type NoteEntry, noteRowHtml } from './note-view.ts'
import { isChanged, isHere, noteEntries, notesState } from './state.ts'

export function trayTitle(): string {
  const agent = currentAgent()
  return agent ? `Notes for ${agent.name}` : 'Notes'
}

/** Renders the notes of the change, for the pane. */
export function trayHtml(): Html {
  const { pending, editing, located } = notesState
  const all = noteEntries()
  const states = new Set(all.map(({ state }) => state))
  const rows = all.map((entry) =>
    noteRowHtml(entry, {
      isChanged: isChanged(entry.page.file),
      isEdited: entry.id === editing,
      tellsState: states.size > 1 || states.has('draft'),
      isElsewhere: !isHere(entry),
      isGone: isHere(entry) && located.get(entry.id!) === null,
    }),
  )
  if (pending) {
    const entry: NoteEntry = { n: all.length + 1, page: pending.page, state: 'draft', text: '' }
    const facts = { isEdited: true, tellsState: false, isElsewhere: false, isGone: false }
    rows.push(noteRowHtml(entry, { ...facts, isChanged: isChanged(pending.page.file) }))
  }
  return html`<div class="notes">${rows.length > 0 ? rows : html`<p class="hint">No notes yet. Click something on the page.</p>`}${footHtml(all)}</div>`
}

/** Renders the button that sends the drafts, or else the state of the sent notes. */
function footHtml(all: NoteEntry[]): Html {
  const { drafts } = notesState
  const to = currentAgent()
  const who = to?.name ?? 'the agent'
  if (drafts.length > 0) {
    return html`<div class="nfoot"><button class="btn primary" data-notes="send">Send ${plural(drafts.length, 'note')}${to && ` to ${to.name}`}${keysHtml('⌘↵')}</button><small>Goes to ${who} as one message</small></div>`
  }
  if (all.length === 0) return html``
  const resolved = all.filter(({ state }) => state === 'resolved').length
  const isDone = resolved === all.length
  const title = !isDone ? `Sent to ${who}` : resolved === 1 ? 'All resolved' : `All ${resolved} resolved`
  const next = isDone
    ? 'Click a note to see what changed.'
    : !to
      ? 'Delivered when an agent starts here.'
      : to.state === 'idle' && canBeWoken(to.kind) && pageState.agentState?.state !== 'failed'
        ? `${who} gets them right away. Replies show in the Agent tab.`
        : 'It picks them up at its next step. Replies show in the Agent tab.'
  return html`<div class="nfoot"><b>${title}</b><small>${next}</small>${resolved > 0 && html`<button class="btn" data-notes="clear">${isDone ? 'Clear' : `Clear ${resolved} resolved`}</button>`}</div>`
}
