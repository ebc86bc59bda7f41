import type { Analysis } from '../../../common/records/analysis.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { leaveWalkthrough } from '../../aids/walks/walking/leaving.ts'
import { agentStateText, askingAgent, changeOpen, defaultAgent, workingAgent } from '../../core/change/changes.ts'
import { openMustRisks, riskSummary } from '../../core/risk-model.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { viewedState } from '../../core/viewed.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { DOT_SEP, lineCountsHtml } from '../../kit/pieces/sections.ts'
import { grouped, plural } from '../../kit/pieces/text.ts'
import { reviewFileOrder } from '../../review/attention/attention.ts'
import { setSinceMode } from '../../review/diff/since.ts'
import { issueCounts } from '../../review/issues/collect.ts'
import { showSection } from '../../review/pane/start.ts'
import { listStatus } from '../changes/status.ts'
import { openFile } from '../files/steps/file-steps.ts'
import { reveal } from '../layout/start.ts'

export function startFacts(): void {
  on('click', '#stats [data-section]', ({ dataset }) => openSection(dataset.section as Section))
  on('click', '#changedSince', showChangedSince)
}

type Section = 'files' | 'issues' | 'risks'

function openSection(section: Section): void {
  if (section === 'risks') {
    leaveWalkthrough()
    Object.assign(reviewState, { chapter: null, issueSel: null, agentTab: false, fileGroup: null, homeFilter: null })
  }
  reveal('panel')
  showSection(section)
}

/** The line below the title: the branch, its base, and facts such as the number of files. */
export function factsView(change: WorkItem): Html {
  const analysis = changeOpen() ? pageState.analysis : null
  const base = change.review?.baseRef || change.target || change.stackedOn
  const facts = [
    analysis && filesFact(analysis),
    agentFact(change),
    analysis && risksFact(),
    analysis && issuesFact(change, analysis),
    analysis && changedSinceFact(analysis),
    behindFact(change, base),
  ].filter((fact) => fact !== null && fact !== undefined)
  return html`<span class="names"><span class="branch cut" title="${branchTip(change, base, analysis)}">${branchName(change)}</span>${base && baseView(change, base)}</span>${facts.map((fact) => [DOT_SEP, fact])}`
}

function branchName({ branch, head, review }: WorkItem): string {
  return branch === '(detached)' ? head || 'detached' : review?.branch || branch
}

function branchTip(
  { ahead, stackedOn, review }: WorkItem,
  base: string | undefined,
  analysis: Analysis | null,
): string {
  const now = review ? review.branch || 'its head' : 'working tree'
  const parts = [
    ahead > 0 && `${grouped(ahead)} ahead of ${base || 'its base'}`,
    stackedOn && `stacked on ${stackedOn}`,
    (analysis ? `${analysis.base.slice(0, 8)} → ` : '') + now,
  ]
  return parts.filter(Boolean).join(' · ')
}

function baseView({ review, basePicked }: WorkItem, base: string): Html {
  if (exportedPage || review) return html`<span class="base cut">→ ${base}</span>`
  const tip = basePicked ? 'You picked this base · change it' : 'What this is compared with · change it'
  return html`<button id="baseBtn" class="base" data-tip="${tip}" aria-haspopup="menu"><span class="cut">→ ${base}</span>${basePicked && html` <small>picked</small>`}</button>`
}

function filesFact({ summary: { filesChanged, linesAdded, linesRemoved } }: Analysis): Html {
  return html`<button data-section="files">${plural(filesChanged, 'file')} ${lineCountsHtml({ added: linesAdded, removed: linesRemoved })}</button>`
}

function agentFact(change: WorkItem): Html | undefined {
  const agent = askingAgent(change) ?? workingAgent(change) ?? defaultAgent(change)
  if (!agent || listStatus(change).text.includes(agent.name)) return undefined
  return html`<span>${agent.name} ${agentStateText(agent)}</span>`
}

function risksFact(): Html | undefined {
  const risks = openMustRisks()
  const [first] = risks
  if (!first) return undefined
  const tip = `Before you merge · ${riskSummary(first)}`
  return html`<button class="bad" data-section="risks" data-tip="${tip}">${grouped(risks.length)} before merge</button>`
}

function issuesFact({ id }: WorkItem, { summary }: Analysis): Html | undefined {
  const { bad, warn } = issueCounts(id, summary)
  return bad + warn ? html`<button data-section="issues">${plural(bad + warn, 'issue')}</button>` : undefined
}

const changedSince = ({ files }: Analysis) => files.filter((file) => viewedState(file.path) === 'changed')

function changedSinceFact(analysis: Analysis): Html | undefined {
  const count = changedSince(analysis).length
  if (!count) return undefined
  return html`<button id="changedSince" data-tip="Files the agent changed after you viewed them">${grouped(count)} changed since viewed</button>`
}

/** Opens the first file that has changed since the user viewed it. */
function showChangedSince(): void {
  const changed = changedSince(pageState.analysis!).map((file) => file.path)
  // The review order doesn't contain generated files.
  const path = reviewFileOrder().find((file) => changed.includes(file)) ?? changed[0]
  if (!path) return
  setSinceMode(path)
  openFile(path)
}

/** Doesn't repeat the base, which is shown next to it and may have a long name. */
function behindFact({ behind }: WorkItem, base: string | undefined): Html | undefined {
  if (!behind) return undefined
  const target = base || 'its target'
  return html`<span class="warn" data-tip="${target} has ${plural(behind, 'commit')} this branch doesn't">${grouped(behind)} behind${!base && ' its target'}</span>`
}
