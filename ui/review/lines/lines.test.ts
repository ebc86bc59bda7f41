import { expect, test } from 'vitest'
import type { Story } from '../../../common/records/story.ts'
import type { WalkStep, Walkthrough } from '../../../common/records/walkthrough.ts'
import { playInside } from '../../../test/support/page/inside-page.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'
import type * as Walks from '../../core/walk-model.ts'

const SERVICE = 'src/services/GiftCardService.ts'

const answer = (text: string) => ({ state: 'ready', answer: { text, model: 'm', at: 1 } })

async function openService({ why, ...answers }: Record<string, unknown> = {}) {
  const story: Story = { state: 'ready', model: 'm', files: [] }
  const played = await playInside([workItem('a'), workItem('b')], {
    answers: {
      '/api/story': story,
      // The strip above the map also requests explanations, but only existing ones, without `go`.
      '/api/why': (url: URL) => (url.searchParams.has('go') ? played.answers.why : { state: 'none' }),
      ...answers,
      why,
    },
  })
  const { page } = played
  await page.locator('#ftree').getByText('GiftCardService.ts').click()
  const number = (line: number) => page.locator(`#pane .ln[data-line="${line}"] .no`)
  const drag = async (from: number, to: number) => {
    await number(from).hover()
    await page.mouse.down()
    await number(to).hover()
    const marked = await page.locator('.ln.lsel').count()
    await page.mouse.up()
    return marked
  }
  const asked = () => played.asked.filter((address) => address.startsWith('/api/why') && address.includes('go=1'))
  return {
    ...played,
    number,
    drag,
    asked,
    card: page.locator('.whycard'),
    chip: page.getByRole('toolbar', { name: 'Selected lines' }),
    selected: () =>
      page.evaluate('inside.reviewState.lineSel && [inside.reviewState.lineSel.from, inside.reviewState.lineSel.to]'),
  }
}

test('selects lines with the mouse and the keyboard, and shows a tip the first time', async () => {
  const { page, number, drag, chip, selected } = await openService()
  expect(await drag(9, 6)).toBe(4)
  expect(await selected()).toEqual([6, 9])
  await chip.getByText('Why?').waitFor()
  const tip = page.getByText('Tip: drag or shift-click line numbers to select more')
  await tip.waitFor()
  const keys: [string, unknown][] = [
    ['Shift+J', [7, 9]],
    ['Shift+ArrowDown', [8, 9]],
    ['Shift+K', [7, 9]],
    ['Escape', null],
    ['s', [7, 7]],
  ]
  for (const [key, expected] of keys) {
    await page.keyboard.press(key)
    expect(await selected()).toEqual(expected)
  }
  await number(3).click({ modifiers: ['Shift'] })
  expect(await selected()).toEqual([3, 7])
  expect(await page.locator('.ln.lsel').count()).toBe(5)
  expect(await tip.count()).toBe(0)
  await number(4).click()
  await number(4).click()
  expect(await selected()).toBeNull()
})

test('shows the whole change when lines are selected in the changes since the last view', async () => {
  const { page, number, selected } = await openService({
    '/api/sessions': listReply([workItem('a')], { viewed: { a: { [SERVICE]: 'before' } } }),
    '/api/since': { hunks: [hunk(14, 14, '+  await markRedeemed(code)\n+  await applyCredit(orderId, card.balance)')] },
    why: answer('The provider must know first.'),
  })
  await expect.poll(() => page.locator('#pane .ln').count()).toBe(2)
  await page.locator('#pane .diff').focus()
  await page.keyboard.press('y')
  await page.getByText('Why · this area (lines 14–15)').waitFor()
  await number(14).click()
  expect(await selected()).toEqual([14, 14])
  expect(await page.locator('#pane .ln').count()).toBe(18)
  expect(await page.locator('.lsel').count()).toBe(1)
})

test('requests an explanation once for each state of the file', async () => {
  let reply = (_: unknown) => {}
  const { page, drag, asked, card, chip, tell, answers } = await openService({
    why: new Promise((done) => (reply = done)),
  })
  await page.locator('#pane .diff').focus()
  await page.keyboard.press('y')
  await card.getByText('Why · this area (lines 1–18)').waitFor()
  await card.getByRole('button', { name: 'Cancel' }).click()
  reply(answer('The provider must `know` first.'))
  await page.keyboard.press('y')
  await card.getByText('The provider must know first.').waitFor()
  expect(asked()).toHaveLength(1)

  answers.why = { error: 'Not a range of lines.' }
  await drag(4, 5)
  await chip.getByText('Why?').click()
  await card.getByText("Couldn't explain these lines · Retry").waitFor()
  expect(await chip.count()).toBe(0)
  answers.why = answer('Again.')
  await card.getByText('Retry').click()
  await card.getByText('Again.').waitFor()
  await page.keyboard.press('Escape')
  expect(await card.count()).toBe(1)

  // The agent adds two lines above, then replaces some of the explained ones.
  const edit = async (version: number, change: (lines: string[]) => void) => {
    const after = sampleChange()
    const file = after.files.find(({ path }) => path === SERVICE)!
    const lines = file.hunks[0]!.lines.map(({ text }) => `+${text}`)
    change(lines)
    file.hunks = [hunk(0, 1, lines.join('\n'))]
    answers['/api/analysis'] = { ...after, version }
    await tell('analysis', { session: 'a', version, reason: '1 file changed' })
    await expect.poll(() => page.locator('#pane .ln').count()).toBe(lines.length)
  }
  await edit(2, (lines) => lines.unshift('+one', '+two'))
  await card.getByText('Why · this area (lines 3–20)').waitFor()
  const hint = card.getByText('from before the last edit')
  expect(await hint.count()).toBe(0)
  await edit(3, (lines) => lines.splice(0, 9, '+other'))
  await hint.waitFor()
  await card.getByText('The provider must know first.').waitFor()
})

test('limits the area around the cursor, and scrolls to its explanation', async () => {
  const change = sampleChange()
  const lines = Array.from({ length: 900 }, (_, at) => `+line ${at + 1}`)
  change.files.find(({ path }) => path === SERVICE)!.hunks = [hunk(0, 1, lines.join('\n'))]
  const { page, card } = await openService({ '/api/analysis': { ...change, version: 1 }, why: answer('It is new.') })
  await page.locator('#pane .diff').focus()
  await page.keyboard.press('y')
  await card.getByText('Why · this area (lines 1–200)').waitFor()
  const inSight = async (text: string) => {
    const box = (await card.getByText(text).boundingBox())!
    return box.y > 0 && box.y + box.height < 900
  }
  expect(await inSight('It is new.')).toBe(true)
})

test('adds an explanation to the walkthrough at its place', async () => {
  const step = (file: string, hunk = 0): WalkStep => ({ file, hunks: [hunk], text: 'Look' })
  const walk: Walkthrough = { intro: '', steps: [step('gone.ts'), step(SERVICE)], leftOut: 0, model: 'm', at: 1 }
  const { page, drag, card, answers } = await openService({
    why: answer('The provider must know first.'),
    '/api/walkthrough': { state: 'ready', walkthrough: walk },
  })
  await page.evaluate((walk) => {
    const { inside, went } = Object.assign(globalThis as never, { went: [] }) as unknown as {
      inside: typeof Walks & { goToStep(step: number): void }
      went: number[]
    }
    inside.walkthroughCache.set('a', { state: 'ready', walkthrough: walk })
    inside.goToStep = (step) => went.push(step)
  }, walk)
  await drag(4, 5)
  await page.keyboard.press('y')
  const posted = page.waitForRequest('**/api/walkthrough/edit**')
  const added = { ...step(SERVICE), lines: [4, 5] as [number, number], text: 'The provider must know first.' }
  answers['/api/walkthrough/edit'] = { ok: true, walkthrough: { ...walk, steps: [...walk.steps, added] } }
  await card.getByText('Add to walk').click()
  expect((await posted).postDataJSON()).toEqual({ op: 'add', index: 2, step: added })
  // The file of the first step is no longer in the change, so this step isn't counted.
  await expect.poll(() => page.evaluate('went')).toEqual([2])
  expect(await card.count()).toBe(0)

  // Clicks a button like those in the header of a step.
  const press = async (id: string) => {
    const edit = page.waitForRequest('**/api/walkthrough/edit**')
    await page.evaluate((id) => {
      const button = document.body.appendChild(document.createElement('button'))
      button.id = id
      button.click()
    }, id)
    return (await edit).postDataJSON()
  }
  const steps = [
    { ...step(SERVICE), text: '', extra: true as const },
    { ...added, user: true as const },
  ]
  await page.evaluate(
    (walk) => {
      const { walkthroughCache, tourState } = (globalThis as unknown as { inside: typeof Walks }).inside
      walkthroughCache.set('a', { state: 'ready', walkthrough: walk })
      tourState.tour = { at: 'a', step: 1 }
    },
    { ...walk, steps },
  )
  const told = { ...walk, steps: [{ ...steps[0]!, text: 'The provider must know first.' }, steps[1]!] }
  answers['/api/walkthrough/edit'] = { ok: true, walkthrough: told }
  const narrated = { op: 'narrate', index: 0, step: { text: 'The provider must know first.' } }
  expect(await press('tourExplainAreas')).toEqual(narrated)
  await page.evaluate('inside.tourState.tour.step = 2')
  answers['/api/walkthrough/edit'] = { ok: true, walkthrough: { ...walk, steps: [steps[0]] } }
  expect(await press('tourRemove')).toEqual({ op: 'remove', index: 1 })
  await expect.poll(() => page.evaluate('went')).toEqual([2, 1])
})
