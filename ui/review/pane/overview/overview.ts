import type { Analysis } from '../../../../common/records/analysis.ts'
import type { FileNode } from '../../../../common/records/map.ts'
import { filesByPath } from '../../../core/change/change-index.ts'
import {
  contextKindLabel,
  impactSentence,
  impactSeverity,
  lowerFirst,
  shortPath,
  unique,
} from '../../../core/change/change-words.ts'
import { storyFile } from '../../../core/change/open-story.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { marks, pageState } from '../../../core/state/state.ts'
import { viewedState } from '../../../core/viewed.ts'
import { tourState, walkSteps } from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { severityDot } from '../../../kit/pieces/icons.ts'
import { panelSectionHtml } from '../../../kit/pieces/sections.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { plainText } from '../../../text/inline.ts'
import { needsYou, reviewFileOrder } from '../../attention/attention.ts'
import { dataEffectsOfChange } from '../../flow/data-effects.ts'
import { entryTraces } from '../../flow/focus.ts'
import { higherLayers } from '../../higher-layers.ts'
import { issueRowHtml } from '../../issues/card.ts'
import { collectIssues } from '../../issues/collect.ts'
import type { Issue } from '../../issues/issue.ts'
import { issuesState, paneState } from '../../model/state.ts'
import { otherEffectRowHtml, readsToggleHtml, tableGroupsHtml } from '../../parts/effect-rows.ts'
import { foldHtml } from '../../parts/folds.ts'
import { renderThreadCard } from '../../talk/cards/thread-card.ts'
import { commentsOnlyHtml, commentsSectionHtml, listedComments } from './comments-section.ts'
import { readingOrderHtml } from './reading-order.ts'

const ISSUES_SHOWN = 3
const MOST_ISSUES = 99

export function changeOverviewHtml(analysis: Analysis): Html {
  if (reviewState.homeFilter === 'comments') {
    return html`<p class="filter">Comments only <button id="showAll" class="link">Show all</button></p>${panelSectionHtml('Comments', commentsOnlyHtml(listedComments()))}`
  }
  return html`${sectionHtml('risks', higherLayers.renderMustRisks())}${needsSection()}${higherLayers.renderWorthChecking()}${sectionHtml('issues', needsReview())}${
    !tourState.tour && higherLayers.renderWalkTile()
  }${sectionHtml('files', readingOrder(analysis))}${effects(analysis)}${comments()}${higherLayers.renderNotAProblem()}`
}

/** A section that the counts in the header lead to. */
function sectionHtml(name: string, body: Html): Html | false {
  return body.text !== '' && html`<div data-section="${name}">${body}</div>`
}

function needsSection(): Html | false {
  const { questions, breaks } = needsYou()
  const count = questions.length + breaks.length
  const cards = questions.map((comment) => renderThreadCard(comment, { loc: true }))
  return count > 0 && panelSectionHtml('Needs you', html`${cards}${breaks.map(breakRow)}`, count, 'needs')
}

function breakRow(node: FileNode): Html {
  const sentence = plainText(impactSentence(node.impact!))
  return html`<button class="hrow" data-sel="${node.id}" data-hover-ids="${node.id}" title="${node.file}: ${sentence}">${severityDot(
    impactSeverity(node.impact) ?? 'warn',
  )}<span class="text cut"><b>${contextKindLabel(node)}</b> · <span class="name">${shortPath(node.file)}</span> ${lowerFirst(sentence)}</span><span class="end">›</span></button>`
}

function needsReview(): Html {
  const issues = collectIssues()
  const dismissed = marks.dismissed[pageState.openId ?? ''] ?? []
  if (issues.length + dismissed.length === 0) return html``
  const news = issues.filter((issue) => issue.sev === 'info')
  const pressing = issues.filter((issue) => issue.sev !== 'info')
  const shown = pressing.slice(0, issuesState.issuesMore ? MOST_ISSUES : ISSUES_SHOWN)
  const hidden = issuesState.issuesMore ? 0 : pressing.length - shown.length
  const rows = (list: readonly Issue[]) => html`${list.map((issue) => issueRowHtml(issue))}`
  const body = html`${rows(shown)}${hidden > 0 && html`<button id="issuesMore" class="more">+${hidden} more</button>`}${
    news.length > 0 && foldHtml({ key: 'info', title: `Info · ${news.length}`, body: rows(news) })
  }${dismissed.length > 0 && dismissedHtml(dismissed)}`
  return panelSectionHtml('Needs review', body, pressing.length)
}

function dismissedHtml(keys: readonly string[]): Html {
  const shown = reviewState.showDismissed
  const issues = shown ? collectIssues(true).filter((issue) => keys.includes(issue.key)) : []
  return html`<button id="showDismissed" class="more" aria-expanded="${String(shown)}">${keys.length} dismissed · ${shown ? 'Hide' : 'Show'}</button>${issues.map(
    (issue) =>
      html`<div class="dismissed">${issueRowHtml(issue)}<button class="link" data-restore="${issue.key}">Restore</button></div>`,
  )}`
}

function readingOrder(analysis: Analysis): Html {
  const files = filesByPath(analysis)
  const walked = walkSteps().map((step) => step.file)
  return readingOrderHtml({
    analysis,
    files: unique([...walked, ...reviewFileOrder()]).filter((path) => files.has(path)),
    traces: entryTraces(analysis),
    all: paneState.readAll,
    storyFile,
    isViewed: (path) => viewedState(path) === 'viewed',
  })
}

function effects(analysis: Analysis): Html {
  const { writes, reads, other } = dataEffectsOfChange(analysis, pageState.atlas)
  const { expandedWrites, readsOpen } = paneState
  return html`${
    writes.length > 0 &&
    panelSectionHtml('Writes', tableGroupsHtml(writes, expandedWrites), plural(writes.length, 'table'))
  }${reads.length > 0 && panelSectionHtml('Reads', readsToggleHtml({ tables: reads, open: readsOpen }))}${
    other.length > 0 && panelSectionHtml('Other effects', html`${other.map(otherEffectRowHtml)}`)
  }`
}

function comments(): Html | false {
  const listed = listedComments()
  const open = listed.filter((comment) => comment.status === 'open').length
  const body = commentsSectionHtml(listed)
  return body.text !== '' && panelSectionHtml('Comments', body, open || undefined)
}
