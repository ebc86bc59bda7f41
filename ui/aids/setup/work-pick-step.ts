import type { WorkItem } from '../../../common/records/work.ts'
import { agentStateText, askingAgent, changeTitle, workingAgent } from '../../core/change/changes.ts'
import { lastActive } from '../../core/work-pick.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing } from '../../kit/pieces/icons.ts'
import { daysAgo, minutesAgo, plural } from '../../kit/pieces/text.ts'
import type { WorkPick } from './state.ts'

const DAY_MS = 24 * 60 * 60_000

/** Returns the offered changes that still exist. */
export function pickedChanges({ ids = [] }: WorkPick, changes: readonly WorkItem[]): WorkItem[] {
  const byId = new Map(changes.map((change) => [change.id, change]))
  return ids.flatMap((id) => byId.get(id) ?? [])
}

/** Returns the texts that depend on the selection, by element id. */
export function pickTexts(pick: WorkPick, changes: readonly WorkItem[]) {
  const offered = pickedChanges(pick, changes)
  const ticked = offered.filter(({ id }) => pick.on.has(id)).length
  return {
    pickCount: `${ticked} of ${offered.length} shown`,
    pickAll: ticked === offered.length ? 'Clear all' : 'Select all',
    pickApply: ticked > 0 ? `Show ${plural(ticked, 'change')}` : 'Hide them all',
  }
}

/** Renders everything except for the rows, which are drawn into `#pickRows`. */
export function workPickStepHtml(pick: WorkPick, name: string, changes: readonly WorkItem[]): Html {
  const { ids, inFlow } = pick
  const title = html`<h2>Pick what you’re working on</h2>`
  if (!ids) return html`${title}<p class="waits" role="status">${dashedRing(true)}Looking for your work…</p>`
  const lead = inFlow
    ? `Quillo found ${plural(pickedChanges(pick, changes).length, 'change')} in ${name}. Recent ones are picked.`
    : 'Only what you pick shows in the list.'
  const { pickCount, pickAll, pickApply } = pickTexts(pick, changes)
  return html`${title}<p class="lead">${lead} The rest aren’t loaded until an agent works on them again.</p>
    <div class="pickhead"><span id="pickCount">${pickCount}</span><button id="pickAll" class="link">${pickAll}</button></div><div id="pickRows"></div>
    <footer><button id="pickApply" class="btn primary">${pickApply}</button></footer>`
}

/** Renders the offered changes with checkboxes. Those that aren't loaded come last. */
export function renderWorkPickRows(pick: WorkPick, changes: readonly WorkItem[], now = Date.now()): Html {
  const offered = pickedChanges(pick, changes)
  const firstOlder = offered.findIndex(({ older }) => older)
  return html`${offered.map(
    (change, at) =>
      html`${at === firstOlder && at > 0 && html`<h3 id="pickOlder">Not loaded</h3>`}${rowHtml(change, pick.on.has(change.id), now)}`,
  )}`
}

function rowHtml(change: WorkItem, ticked: boolean, now: number): Html {
  const { id, branch, path } = change
  const facts = [branch !== '(detached)' && html`<code>${branch}</code>`, standing(change), activity(change, now)]
  const line = facts.filter(Boolean).flatMap((fact, at) => (at ? [' · ', fact] : [fact]))
  return html`<label class="pick" title="${path || branch}"><input type="checkbox" data-pick="${id}" checked="${ticked && ''}"><span class="cut">${changeTitle(change)}</span><small class="cut">${line}</small></label>`
}

function standing(change: WorkItem): string | false {
  const { pr } = change
  if (pr && pr.state !== 'OPEN') return pr.state === 'MERGED' ? 'Merged' : 'Closed'
  const agent = askingAgent(change) ?? workingAgent(change)
  return agent !== undefined && `${agent.name} ${agent.asks ? agentStateText(agent) : 'is working'}`
}

function activity(change: WorkItem, now: number): string | false {
  const time = lastActive(change)
  if (workingAgent(change) || !time) return false
  return now - time < DAY_MS ? minutesAgo(time, now) : daysAgo(time, now)
}
