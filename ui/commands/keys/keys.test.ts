import { expect, test } from 'vitest'
import { playInside } from '../../../test/support/page/inside-page.ts'
import { openSavedPage } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import type * as Aids from '../../core/state/aids-state.ts'
import type * as Review from '../../core/state/review-state.ts'
import type * as WalkModel from '../../core/walk-model.ts'

/** The state and focus of the page, the key, and the function call that it should trigger. */
interface Case {
  does: string
  key: Pick<KeyboardEventInit, 'key' | 'code' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>
  focus?: string
  aids?: object
  review?: object
  walks?: true
  calls?: unknown[]
}

const cmd = { metaKey: true }
const lines = { lineSel: { file: 'x', anchor: 1, from: 1, to: 1 } }
const NEXT_FILE = ['openFileAt', 'src/repositories/giftCardRepository.ts', undefined, { compose: false }]

const CASES: Case[] = [
  { does: 'moves in the diff', key: { key: 'j' }, focus: '.diff', calls: ['moveCursorLine', 1] },
  { does: 'extends the selection', key: { key: 'K', shiftKey: true }, focus: '.diff', calls: ['extendSelection', -1] },
  ...['.diff', '#map', '#ftree'].map((focus) => ({
    does: `explains the open file, as the strip says, from ${focus}`,
    key: { key: 'Enter' },
    focus,
    aids: { stripMore: true },
    calls: ['openExplain', true],
  })),
  { does: 'leaves Enter to a button in the diff', key: { key: 'Enter' }, focus: '.diff button' },
  {
    does: 'asks about selected lines first',
    key: { key: 'a' },
    walks: true,
    review: lines,
    calls: ['composeOnSelection'],
  },
  { does: 'asks about the step', key: { key: 'a' }, walks: true, calls: ['commentOnStep'] },
  {
    does: 'asks about the point that has the focus',
    key: { key: 'a' },
    focus: '#point',
    aids: { explainOpen: { file: 'x' } },
    walks: true,
    calls: ['askAboutChecks', 'x', [2]],
  },
  { does: 'goes to the next file', key: { key: ']' }, calls: NEXT_FILE },
  { does: 'goes to the next file of the walk', key: { key: ']' }, walks: true, calls: ['stepToOtherFile', 1] },
  { does: 'goes on with the walk', key: { key: 'ArrowRight' }, walks: true, calls: ['goToStep', 2] },
  {
    does: 'moves on the map in spite of a walk',
    key: { key: 'ArrowLeft' },
    focus: '#map',
    walks: true,
    calls: ['setSelectionPath', ['file:src/handlers/placeOrder.ts']],
  },
  { does: 'leaves Space to a button', key: { key: ' ' }, focus: '#keysBtn', walks: true },
  { does: 'opens or folds the risks of a step', key: { key: 'e' }, walks: true, calls: ['toggleStepChecks'] },
  {
    does: 'knows ⌥] of a Mac by its place',
    key: { key: '‘', code: 'BracketRight', altKey: true },
    calls: NEXT_FILE,
  },
  {
    does: 'knows ] of a German Mac by what is typed',
    key: { key: ']', code: 'Digit6', altKey: true },
    calls: NEXT_FILE,
  },
  { does: 'writes letters into a field', key: { key: 'j' }, focus: '#ctext' },
  { does: 'reloads the page from a field', key: { key: 'r', ...cmd }, focus: '#ctext' },
  { does: 'adds a comment', key: { key: 'Enter', ...cmd }, focus: '#ctext', calls: ['addComment', false] },
  {
    does: 'adds a comment with Control',
    key: { key: 'Enter', ctrlKey: true, shiftKey: true },
    focus: '#ctext',
    calls: ['addComment', true],
  },
  {
    does: 'types the \\ of a German keyboard into a field',
    key: { key: '\\', code: 'Minus', ctrlKey: true, altKey: true },
    focus: '#ctext',
  },
  { does: 'leaves the full screen from a field', key: { key: '\\', ...cmd }, focus: '#ctext', calls: ['toggleWide'] },
]

const FILE = 'src/services/OrderService.ts'
const MADE = { model: '', at: 0 }
const STEPS = [{ file: FILE, hunks: [0], text: '' }]
const RISK = { key: '1', tier: 'check', kind: 'data', headline: '', text: '', file: FILE, cite: [], hunks: [0] }

test('runs the shortcut that fits the state and the focus', async () => {
  const { page } = await playInside([workItem('a')], {
    answers: {
      '/api/walk-plan': { state: 'small' },
      '/api/walkthrough': { state: 'ready', walkthrough: { ...MADE, intro: '', steps: STEPS, leftOut: 0 } },
      '/api/risks': { state: 'ready', risks: { ...MADE, risks: [RISK] }, marks: {} },
    },
  })
  await page.locator('#pane').getByText('OrderService.ts').first().click()
  await page.locator('#pane .diff').waitFor()
  await page.waitForFunction("inside.walkthroughCache.get('a')?.walkthrough && inside.riskCache.get('a')?.risks")
  await page.evaluate(standIn)
  for (const { does, calls, ...given } of CASES) {
    expect({ does, calls: await page.evaluate(pressIn, given) }).toEqual({ does, calls: calls ?? [] })
  }
  // A held key waits until the last opened file is drawn.
  const opened = await page.evaluate(async () => {
    const stage = globalThis as unknown as Stage
    stage.calls = []
    ;(document.activeElement as HTMLElement).blur()
    await new Promise(requestAnimationFrame)
    const held = { key: ']', repeat: true, bubbles: true }
    for (let n = 0; n < 5; n++) document.body.dispatchEvent(new KeyboardEvent('keydown', held))
    return stage.calls.filter((call) => call === 'openFileAt').length
  })
  expect(opened).toBe(1)
})

interface Stage {
  inside: typeof Aids & typeof Review & typeof WalkModel
  calls: unknown[]
}

/** Replaces functions with ones that record their calls. Runs in the page. */
function standIn(): void {
  const stage = globalThis as unknown as Stage
  const told = [
    'askAboutChecks',
    'commentOnStep',
    'goToStep',
    'stepToOtherFile',
    'toggleStepChecks',
    'addComment',
    'composeOnSelection',
    'extendSelection',
    'moveCursorLine',
    'openExplain',
    'openFileAt',
    'setSelectionPath',
    'toggleWide',
  ]
  const tell = (name: string) => [name, (...args: unknown[]) => stage.calls.push(name, ...args)]
  Object.assign(stage.inside, Object.fromEntries(told.map(tell)))
  const fields = document.createElement('div')
  fields.innerHTML = '<textarea id="ctext"></textarea><p id="point" data-xi="2" tabindex="0"></p>'
  document.body.append(fields)
}

function pressIn({ key, focus, aids = {}, review = {}, walks }: Omit<Case, 'does' | 'calls'>): unknown[] {
  const stage = globalThis as unknown as Stage
  stage.calls = []
  const { aidsState, reviewState, tourState } = stage.inside
  tourState.tour = walks ? { at: 'a', step: 1 } : null
  Object.assign(aidsState, { explainOpen: null, stripMore: false }, aids)
  Object.assign(reviewState, { lineSel: null }, review)
  ;(document.activeElement as HTMLElement).blur()
  if (focus) document.querySelector<HTMLElement>(focus)!.focus()
  const event = new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true })
  ;(document.activeElement ?? document.body).dispatchEvent(event)
  return stage.calls
}

test('handles a key as a shortcut right after a field was closed', async () => {
  const page = await openSavedPage({ ...sampleChange(), comments: [] })
  await page.locator('#pane').getByText('OrderService.ts').first().click()
  await page.keyboard.press('ControlOrMeta+f')
  await page.keyboard.type('sum')
  await page.evaluate(() => {
    for (const key of ['Escape', ']']) {
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    }
  })
  await page.locator('#phead').getByText('giftCardRepository.ts').waitFor()
})

test('lists the shortcuts for the context first, filters them, and restores the focus', async () => {
  const page = await openSavedPage({ ...sampleChange(), comments: [] })
  const sheet = page.getByRole('dialog', { name: 'Keyboard shortcuts' })
  const field = sheet.getByLabel('Filter shortcuts')
  await page.locator('#map').focus()
  await page.keyboard.press('?')
  expect(await sheet.locator('#keysSide span').allTextContents()).toEqual([
    'Essentials',
    'Map',
    'Navigate',
    'Diff',
    'Ask & review',
    'Files & tree',
    'Panels',
  ])
  await sheet.getByText('Showing keys for: Map first').waitFor()

  await field.pressSequentially('what?')
  await sheet.getByText('No shortcut matches “what?”').waitFor()
  await page.keyboard.press('Escape')
  expect(await field.inputValue()).toBe('')

  await sheet.getByLabel('Close').focus()
  await page.keyboard.press('3')
  await sheet.locator('#keysSide .on', { hasText: 'Navigate' }).waitFor()
  // Other shortcuts are disabled while the sheet is open.
  await page.keyboard.press('m')
  await page.keyboard.press('Control+/')
  await sheet.waitFor({ state: 'detached' })
  expect(await page.evaluate('document.activeElement.id')).toBe('map')
})
