import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import type { WalkStep } from '../../../common/records/walkthrough.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { tourState, walkthroughCache } from '../../core/walk-model.ts'
import { html } from '../../kit/markup/html.ts'
import { type HigherLayers, higherLayers } from '../higher-layers.ts'
import { issueCardHtml } from '../issues/card.ts'
import { issuesByLine } from '../issues/collect.ts'
import type { Issue } from '../issues/issue.ts'
import { selectionChipHtml } from '../lines/chip.ts'
import { whyCardsHtml } from '../lines/why.ts'
import { renderThreadCard } from '../talk/cards/thread-card.ts'
import { renderComposer } from '../talk/sending/composer.ts'
import { renderFileDiff } from './view.ts'

vi.mock('../issues/card.ts', { spy: true })
vi.mock('../issues/collect.ts', { spy: true })
vi.mock('../lines/chip.ts', { spy: true })
vi.mock('../lines/why.ts', { spy: true })
vi.mock('../talk/sending/composer.ts', { spy: true })
vi.mock('../talk/cards/thread-card.ts', { spy: true })

const FILE = 'src/a.ts'
const hunks = [hunk(1, 1, '-a\n+b\n c'), hunk(40, 40, '+d\n e')]
const sample = sampleChange()
Object.assign(pageState, { openId: 'a', analysisOf: 'a' })
pageState.analysis = { ...sample, files: [{ ...sample.files[0]!, path: FILE, status: 'modified', hunks }] }

beforeEach(() => {
  Object.assign(higherLayers, {
    stepMarkHtml: () => html``,
    userStepMarkHtml: () => html``,
    riskCardsForFile: () => new Map(),
  } satisfies Partial<HigherLayers>)
})
afterEach(() => {
  vi.resetAllMocks()
  Object.assign(pageState, { comments: [], target: null })
  reviewState.lineSel = null
  tourState.tour = null
})

/** Returns the keys of the diff's rows, with the cards between them in square brackets. */
function told(since?: typeof hunks): string {
  const pieces = renderFileDiff(FILE, since).text.matchAll(/data-ck="(?<key>[^"]*)"|<u>(?<card>[^<]*)/g)
  return [...pieces].map(({ groups }) => groups!.key ?? `[${groups!.card}]`).join(' ')
}

const card = (text: string) => html`<u>${text}</u>`

test('shows cards below their lines, and cards without a line at the top', () => {
  const issue = { key: 'fetch', sev: 'warn', locations: [{ file: FILE, line: 2, code: '' }] } as unknown as Issue
  const comment = (line: number, code: string) => ({ target: { file: FILE, line, code }, status: 'open' }) as Comment
  pageState.comments = [comment(40, 'd'), comment(2, 'changed')]
  pageState.target = { file: FILE, line: 2 }
  reviewState.lineSel = { file: FILE, anchor: 1, from: 1, to: 2 }
  vi.mocked(issuesByLine).mockReturnValue(new Map([[2, [issue]]]))
  vi.mocked(issueCardHtml).mockReturnValue(card('issue'))
  vi.mocked(renderThreadCard).mockImplementation((_, { outdated } = {}) => card(outdated ? 'outdated' : 'comment'))
  vi.mocked(whyCardsHtml).mockReturnValue(new Map([[2, card('why')]]))
  vi.mocked(selectionChipHtml).mockReturnValue(card('chip'))
  vi.mocked(renderComposer).mockReturnValue(card('composer'))
  expect(told()).toBe('[outdated] o:1 l:1 l:2 [chip] [issue] [why] [composer] x:3 l:40 [comment] l:41 x:42')
})

test('marks the steps of a walkthrough and dims other lines', () => {
  const step: WalkStep = { file: FILE, hunks: [1], text: 'Look' }
  const asked: WalkStep = { file: FILE, hunks: [0], text: 'Why?', lines: [2, 2] }
  const walkthrough = { intro: '', steps: [step, asked], leftOut: 0, model: '', at: 0 }
  walkthroughCache.set('a', { state: 'ready', walkthrough })
  tourState.tour = { at: 'a', step: 1 }
  Object.assign(higherLayers, {
    stepMarkHtml: (_, at) => (at === 1 ? card('◆ 1') : html``),
    userStepMarkHtml: () => card('◇ 2'),
    riskCardsForFile: (_, at, count, lines) => new Map([[at ? 0 : 2, card(`risk ${count} ${lines}`)]]),
  } satisfies Partial<HigherLayers>)
  expect(told()).toBe('o:1 l:1 [◇ 2] [risk 2 1,2] l:2 x:3 [◆ 1] [risk 2 40,41] l:40 l:41 x:42')
  const lit = () =>
    [...renderFileDiff(FILE).text.matchAll(/class="ln[^"]* tw" data-ck="([^"]*)"/g)].map(([, key]) => key)
  expect(lit()).toEqual(['l:40', 'l:41'])
  tourState.tour.step = 2
  expect(lit()).toEqual(['l:2'])
  expect(told(hunks)).toBe('o:1 l:1 l:2 l:40 l:41')
})
