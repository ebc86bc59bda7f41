import type { Comment } from '../../../common/records/comments.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { layoutState, pageState } from '../../core/state/state.ts'
import { currentStep, tourState, walkSteps } from '../../core/walk-model.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import type { DiffLook } from '../diff/markup.ts'
import type { PlacedComments } from '../diff/rows.ts'
import { higherLayers } from '../higher-layers.ts'
import { issueCardHtml } from '../issues/card.ts'
import { fileIssues, issuesByLine } from '../issues/collect.ts'
import { selectionChipHtml } from '../lines/chip.ts'
import { whyCardsHtml } from '../lines/why.ts'
import { paneState } from '../model/state.ts'
import { renderThreadCard } from '../talk/cards/thread-card.ts'
import { renderComposer } from '../talk/sending/composer.ts'

/**
 * Returns the cards below the lines of a file: issues, comments, explanations and the composer. `chipLine` is the line
 * with the actions for a selection.
 */
export function cardsAtLines(
  path: string,
  comments: ReadonlyMap<number, readonly Comment[]>,
  chipLine: number | undefined,
): Pick<DiffLook, 'severities' | 'below'> {
  const issues = issuesByLine(path)
  const whys = whyCardsHtml(path)
  const { target } = pageState
  const composeAt = target?.file === path ? target.line : undefined
  const chipAt = reviewState.lineSel?.from === composeAt ? undefined : chipLine
  const below = new Map<number, Html>()
  for (const line of new Set([...issues.keys(), ...comments.keys(), ...whys.keys(), composeAt, chipAt])) {
    if (!line) continue
    const cards = [
      ...(issues.get(line) ?? []).map((issue) => issueCardHtml(issue, path, line)),
      ...(comments.get(line) ?? []).map((comment) => renderThreadCard(comment)),
      whys.get(line),
      line === composeAt && renderComposer(),
    ].filter((card) => card && card.text !== '')
    const block = cards.length > 0 && html`<div class="below" data-under="${line}">${cards}</div>`
    below.set(line, html`${line === chipAt && selectionChipHtml()}${block}`)
  }
  return { below, severities: new Map([...issues].map(([line, [first]]) => [line, first!.sev])) }
}

/** Returns the lines with a comment, an explanation or the composer. */
export function linesWithCards(path: string): ReadonlySet<number | undefined> {
  const { comments, target } = pageState
  const places = [...comments.map((comment) => comment.target), ...(target ? [target] : [])]
  const own = places.flatMap(({ file, line }) => (file === path ? line : []))
  return new Set([...own, ...whyCardsHtml(path).keys()])
}

/** Returns the cards above a diff: those about the whole file, and those whose line is gone or isn't in the diff. */
export function cardsOnTop(
  path: string,
  { loose, outdated }: PlacedComments,
  isShown: (line: number) => boolean,
): Html {
  const issues = fileIssues(path).filter((issue) => !issue.locations.some((at) => at.file === path && at.line))
  const { target } = pageState
  const composeAt = target?.file === path ? target.line : undefined
  const whys = [...whyCardsHtml(path)].flatMap(([line, card]) => (isShown(line) ? [] : card))
  const groups = [
    issues.length > 0 && html`<div class="tgroup">${issues.map((issue) => issueCardHtml(issue, path, 0))}</div>`,
    loose.length > 0 && html`<div class="tgroup">${loose.map((comment) => renderThreadCard(comment))}</div>`,
    outdated.length > 0 &&
      html`<details class="tgroup outdated" data-fold="outdated" open="${!paneState.closedSections.has('outdated') && ''}"><summary>Outdated · ${outdated.length}</summary>${outdated.map((comment) => renderThreadCard(comment, { outdated: true }))}</details>`,
    whys.length > 0 && html`<div class="tgroup">${whys}</div>`,
    (composeAt ? !isShown(composeAt) : layoutState.composing) && renderComposer(),
  ].filter((group) => group && group.text !== '')
  return groups.length > 0 ? html`<div class="dtop">${groups}</div>` : html``
}

/** Risks, and marks of the open walkthrough, in a file's diff. */
export type Guides = Pick<DiffLook, 'above' | 'hunkTops' | 'classOf'>

export function guidesAtLines(path: string, hunks: readonly DiffHunk[]): Guides {
  const { tour } = tourState
  const walk = tour && !tour.sub
  const above = new Map<number, Html>()
  const hunkTops = new Map<number, Html>()
  for (const [at, { lines }] of hunks.entries()) {
    const numbers = lines.flatMap((line) => line.newNo ?? [])
    const { 0: top, ...risks } = Object.fromEntries(higherLayers.riskCardsForFile(path, at, hunks.length, numbers))
    for (const [line, card] of Object.entries(risks)) above.set(Number(line), card)
    const mark = walk ? higherLayers.stepMarkHtml(path, at) : undefined
    if (top || mark?.text) hunkTops.set(at, html`${mark}${top}`)
  }
  for (const { file, lines } of walk ? walkSteps() : []) {
    if (file !== path || !lines) continue
    const [from] = lines
    above.set(from, html`${higherLayers.userStepMarkHtml(path, from)}${above.get(from)}`)
  }
  const step = walk ? currentStep() : undefined
  if (step?.file !== path) return { above, hunkTops }
  const look = step.text && !step.extra ? ' tw' : ' tw tx'
  const isInStep = ({ newNo = 0 }: DiffLine, hunk: number) =>
    step.lines ? newNo >= step.lines[0] && newNo <= step.lines[1] : step.hunks.includes(hunk)
  return { above, hunkTops, classOf: (line, hunk) => (isInStep(line, hunk) ? look : '') }
}
