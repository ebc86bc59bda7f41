import { assertNever } from '../../../common/assert-never.ts'
import { lastAgentTurn } from '../../../common/last-agent-turn.ts'
import type { Comment, CommentSource } from '../../../common/records/comments.ts'
import type { Explanation } from '../../../common/records/explanations.ts'
import { shortPath } from '../../core/change/change-words.ts'
import { currentAgent } from '../../core/change/changes.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { exportedPage, layoutState, marks, pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { keysText } from '../../kit/pieces/keys.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { copyText } from '../../kit/toast.ts'
import { inlineMarkdown } from '../../review/embeds/agent-text.ts'
import { aroundNow } from '../../review/model/around.ts'
import { focusComposer } from '../../review/model/scroll.ts'
import { nodeById, openFileAt, setSelectionPath } from '../../review/model/selection.ts'
import { agentNameOf, threadState } from '../../review/model/thread-state.ts'
import { threadGlyph } from '../../review/talk/cards/summary.ts'
import { renderTurn } from '../../review/talk/cards/turns.ts'
import { addRequest, composerBox } from '../../review/talk/sending/drafts.ts'
import { explanationOf } from './explanations.ts'
import { isBeingAsked, sendRequest } from './send-request.ts'

type Check = Explanation['check'][number]

const COPY = 'Copy as prompt'
const LONG_ANSWER = 160

/** Ids of comments whose answer is shown in full. */
const expandedAnswers = new Set<string>()

export function expandAnswer(id: string): void {
  expandedAnswers.add(id)
}

/** Returns the label of the button to ask about a check, or undefined in a saved page. */
function askLabel(): string | undefined {
  if (exportedPage) return undefined
  const agent = currentAgent()
  if (agent) return `Ask ${agent.name}`
  return Object.values(marks.hooks).some(Boolean) ? 'Ask agent' : COPY
}

type Question = Comment & { source: Extract<CommentSource, { kind: 'explain' }> }

/** Returns the questions asked from the explanation of a file, or of the whole change (null). */
function explainComments(file: string | null): Question[] {
  const isQuestion = (comment: Comment): comment is Question =>
    comment.source?.kind === 'explain' && comment.source.file === file
  return pageState.comments.filter(isQuestion)
}

/** Renders what is worth checking, with the state of each question about it. */
export function checksHtml(file: string | null, checks: readonly Check[]): Html {
  const label = askLabel()
  const asked = explainComments(file)
  const commentFor = ({ text }: Check) => asked.find(({ source }) => source.checks.includes(text))
  const comments = checks.map(commentFor)
  const open = comments.flatMap((comment, at) => (comment ? [] : at))
  const rows = checks.map((check, at) => {
    const comment = comments[at]
    const isLast = comment && comments.lastIndexOf(comment) === at
    return html`${checkHtml(file, check, at, comment ? askStateHtml(comment) : askButton(label, at))}${isLast && answerHtml(comment)}`
  })
  const current = new Set(checks.map(({ text }) => text))
  const earlier = asked.filter(({ source }) => !source.checks.some((text) => current.has(text)))
  return html`${
    checks.length > 0 &&
    html`<h3>Worth checking${
      open.length > 1 &&
      label !== undefined &&
      label !== COPY &&
      html`<button class="link" data-xaskall="${open.join(',')}" data-key="⇧A" data-tip="${label} about all of them">${label} about all ${open.length}</button>`
    }</h3>${rows}`
  }${
    earlier.length > 0 &&
    html`<h3>Asked earlier</h3>${earlier.map(
      (comment) =>
        html`<div class="xcheck"><span>⚠</span><p>${comment.source.checks.join(' · ')}</p>${askStateHtml(comment)}</div>${answerHtml(comment)}`,
    )}`
  }`
}

function checkHtml(file: string | null, { text, line }: Check, at: number, end: Html | undefined): Html {
  return html`<div class="xcheck" data-xi="${at}" tabindex="0"><span>⚠</span><p>${inlineMarkdown(text)}</p>${end}${lineButton(file, line)}</div>`
}

export function lineButton(file: string | null, line: number | undefined): Html | false {
  return file !== null && line !== undefined && html`<button class="link n" data-xline="${line}">:${line}</button>`
}

function askButton(label: string | undefined, at: number): Html | undefined {
  if (label === undefined) return undefined
  const tip =
    label === COPY ? 'Copy this as a prompt for your agent' : keysText(`${label} about this · ⇧-click to edit first`)
  return html`<button class="link ask" data-xask="${at}" data-tip="${tip}" data-key="a">${label}</button>`
}

function askStateHtml(comment: Comment): Html {
  const { unseen, status, resolvedBy } = comment
  const around = aroundNow()
  const state = threadState(comment, around)
  const agent = agentNameOf(comment, around.agents)
  const word = (text: string) => html`<span class="xstate${unseen && ' fresh'}">${text}</span>`
  switch (state) {
    case 'waiting':
      return word('○ asked')
    case 'working':
      return html`<span class="xstate">${threadGlyph(state)} ${agent} working</span>`
    case 'received':
      return word(`↗ with ${agent}`)
    case 'new':
    case 'replied':
    case 'seen':
      if (status === 'resolved') return word(resolvedBy === 'you' ? '✓ resolved' : `✓ ${agent} resolved`)
      return word(`${unseen ? '●' : '↩'} ${agent} replied`)
    default:
      return assertNever(state)
  }
}

function answerHtml(comment: Comment): Html | undefined {
  const turn = lastAgentTurn(comment)
  if (!turn) return undefined
  const { id, unseen = false } = comment
  const isWhole = expandedAnswers.has(id)
  return html`<div class="xanswer">${renderTurn(comment, turn, { fresh: unseen, clamp: !isWhole, changesLabel: 'Changed:', bare: true })}<p>${
    !isWhole && turn.text.length > LONG_ANSWER && html`<button class="link" data-xmore="${id}">More</button> · `
  }<button class="link" data-xthread="${id}">Open thread ›</button></p></div>`
}

/** Several questions become a list with their lines. */
function checksPrompt(file: string | null, checks: readonly Check[]): string {
  if (checks.length === 1) return checks[0]!.text
  const place = (line: number | undefined) => (file !== null && line ? ` (${fileName(file)}:${line})` : '')
  return checks.map(({ text, line }) => `- ${text}${place(line)}`).join('\n')
}

/** Asks the agent about checks, given by index. With `editFirst`, only puts the question into the composer. */
export function askAboutChecks(file: string | null, places: readonly number[], editFirst = false): void {
  const all = explanationOf(file)?.explanation?.check ?? []
  const asked = new Set(explainComments(file).flatMap(({ source }) => source.checks))
  const nameOf = ({ text }: Check) => `${file} ${text}`
  const checks = places
    .flatMap((at) => all[at] ?? [])
    .filter((check) => !asked.has(check.text) && !isBeingAsked(nameOf(check)))
  if (checks.length === 0 || exportedPage) return
  const text = checksPrompt(file, checks)
  const line = checks.length === 1 && file !== null ? checks[0]!.line : undefined
  if (askLabel() === COPY) void copyText(text, 'Copied. Paste it into your agent.')
  else if (editFirst) writeFirst(text, file, line)
  else {
    const node = nodeById(`file:${file}`)
    const target =
      file === null
        ? { label: 'This change' }
        : { file, line, label: `Explain · ${shortPath(file)}`, ...(node && { nodeId: node.id }) }
    const source = { kind: 'explain', file, checks: checks.map((check) => check.text) } as const
    void sendRequest({ text, target, source }, checks.map(nameOf), "Couldn't save the question")
  }
}

/** Appends a request to the draft in the composer. */
function writeFirst(text: string, file: string | null, line: number | undefined): void {
  if (file !== null) openFileAt(file, line)
  else {
    setSelectionPath([])
    reviewState.agentTab = false
  }
  if (!pageState.target) layoutState.composing = true
  addRequest(composerBox(), text)
  if (file === null) renderAll()
  else redraw('pane')
  focusComposer()
}
