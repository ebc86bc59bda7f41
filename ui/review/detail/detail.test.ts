import { expect, test } from 'vitest'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { ServiceCall } from '../../../common/records/findings.ts'
import type { FileNode, SinkNode } from '../../../common/records/map.ts'
import { playInside } from '../../../test/support/page/inside-page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

const SERVICE = 'src/services/GiftCardService.ts'

const linesOf = (path: string, count = 300) =>
  Array.from({ length: count }, (_, at) =>
    at ? `const at = other(${at + 1}) // ${path}` : "import { other } from './other'",
  )

/** Opens the page at a changed file. Definitions are in other files. */
async function openService(answers: Record<string, unknown> = {}) {
  const definition = (url: URL) => {
    const name = url.searchParams.get('name') ?? url.searchParams.get('module')
    const others = [{ file: 'lib/b.ts', line: 7 }]
    return { definition: { file: name === 'other' ? 'lib/other.ts' : 'lib/find.ts', line: 200, name, others } }
  }
  const played = await playInside([workItem('a'), workItem('b')], {
    answers: {
      '/api/definition': definition,
      '/api/source': (url: URL) => ({ lines: linesOf(url.searchParams.get('path')!) }),
      ...answers,
    },
  })
  const { page } = played
  await page.locator('#ftree').getByText('GiftCardService.ts').click()
  const follow = (name: string) =>
    page
      .locator('#pane .ln')
      .getByText(name, { exact: true })
      .first()
      .click({ modifiers: ['Control'] })
  return { ...played, follow, peek: page.locator('.peek') }
}

function wanted(address: string): string | null {
  const { searchParams } = new URL(address, 'http://localhost')
  return searchParams.get('name') ?? searchParams.get('module')
}

test('follows definitions, and restores the scroll position on the way back', async () => {
  const { page, follow, peek, asked } = await openService()
  await page.setViewportSize({ width: 1440, height: 300 })
  const top = () => page.locator('#pane').evaluate((pane) => pane.scrollTop)
  await page.locator('#pane .ln').last().scrollIntoViewIfNeeded()
  const before = await top()
  expect(before).toBeGreaterThan(0)
  await follow('findOrder')
  await peek.getByText('other(200)').waitFor()
  expect(await peek.locator('.target .no').innerText()).toBe('200')
  await follow("'./other'")
  await page.getByRole('button', { name: '← findOrder' }).waitFor()
  expect(asked.filter((address) => address.includes('/definition')).map(wanted)).toEqual(['findOrder', './other'])
  await page.keyboard.press('Escape')
  await follow('other')
  await page.getByRole('button', { name: '← findOrder' }).waitFor()
  await page.getByText('Other matches').click()
  await page.getByRole('button', { name: 'b.ts:7' }).click()
  await expect.poll(() => peek.locator('.target .no').innerText()).toBe('7')
  await page.getByRole('button', { name: 'other.ts:200' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: '← GiftCardService.ts' }).waitFor()
  await page.keyboard.press('Control+[')
  await page.locator(`[data-diff="${SERVICE}"]`).waitFor()
  expect(await top()).toBe(before)
})

test("ignores a late definition after a switch to another change, and explains why one can't be shown", async () => {
  let answer = () => {}
  const { page, follow, peek, answers } = await openService({
    '/api/definition': () => new Promise((done) => (answer = () => done({ definition: null }))),
  })
  await follow('findOrder')
  await page.locator('#sessions').getByText('Change b').click()
  await page.locator('.react-flow__node').first().waitFor()
  answer()
  await page.locator('#ftree').getByText('GiftCardService.ts').click()
  const toast = page.locator('#toast')
  for (const [definition, text] of [
    [null, "Couldn't find where findOrder is defined"],
    [{ external: 'shop', name: 'findOrder' }, "findOrder comes from shop, which isn't source in this worktree"],
    [{ file: 'lib/gone.ts', line: 1, name: 'findOrder' }, "Couldn't open gone.ts: Not played"],
  ] as const) {
    answers['/api/definition'] = { definition }
    answers['/api/source'] = undefined
    expect(await toast.innerText()).not.toBe(text)
    await follow('findOrder')
    await expect.poll(() => toast.innerText()).toBe(text)
  }
  expect(await peek.count()).toBe(0)
})

test('reloads an open source file after an edit, and keeps it on screen until then', async () => {
  const { page, follow, peek, answers, tell } = await openService()
  await follow('findOrder')
  await peek.getByText('other(200)').waitFor()
  let answer = (_: unknown) => {}
  const held = new Promise((done) => (answer = done))
  answers['/api/source'] = () => held
  answers['/api/analysis'] = { ...sampleChange(), version: 2 }
  const again = page.waitForRequest((request) => request.url().includes('/api/source'))
  await tell('analysis', { session: 'a', version: 2, reason: '1 file changed' })
  await again
  await peek.getByText('other(200)').waitFor()
  answer({ lines: linesOf('new', 201) })
  await expect.poll(() => peek.locator('.ln').count()).toBe(201)
})

const ORDERS = 'src/services/OrderService.ts'

/** The sample change, with the migration of its table and an unchanged service that writes to another table. */
function changeWithTables(): Analysis {
  const change = sampleChange()
  const migration = change.files[0]!
  const box = change.nodes.find((node): node is FileNode => node.type === 'file')!
  const nodes = [
    { ...box, id: `file:${migration.path}`, file: migration.path, label: '002_gift_cards.sql' },
    { ...box, id: 'file:src/stock.ts', file: 'src/stock.ts', label: 'stock.ts', status: 'context' as const },
    { ...change.nodes.find((node): node is SinkNode => node.type === 'sink')!, id: 'sink:group:stock', label: 'stock' },
  ]
  const op = { kind: 'write' as const, target: 'table:shelves', label: 'shelves', verb: 'UPDATE', fn: 'take' }
  const stock: ServiceCall = {
    service: 'stock',
    file: 'src/stock.ts',
    fns: ['take'],
    callers: [SERVICE],
    ops: [{ ...op, file: 'src/stock.ts', line: 12, code: '' }],
  }
  const schema = { from: nodes[0]!.id, to: 'sink:table:giftcards', kind: 'schema' as const, fns: [] }
  const removed = { ...change.ops[2]!, file: ORDERS, line: 14, change: 'removed' as const, code: 'sumOf(order)' }
  const edited = { ...removed, isEdited: true as const }
  return {
    ...change,
    nodes: [...change.nodes, ...nodes],
    edges: [...change.edges, schema],
    ops: [...change.ops, removed, edited, { ...edited, change: 'added', fn: 'totalOf' }],
    viaServices: [stock],
  }
}

test('lists the operations and the migrations of a table', async () => {
  const { page } = await openService({ '/api/analysis': { ...changeWithTables(), version: 1 } })
  const open = (id: string) => page.evaluate(`inside.setSelectionPath([]); inside.selectNode('${id}')`)
  const rows = page.locator('.urow')
  await open('sink:table:orders')
  expect(await rows.locator('.name').allInnerTexts()).toEqual(['sumOf(order)', 'totalOf()', '(module)'])
  expect(await page.locator('#pane h3').allInnerTexts()).toEqual(['Changed in this change\n2', 'Already there\n1'])
  await rows.first().click()
  await expect.poll(() => page.locator(`[data-diff="${ORDERS}"] .cur`).getAttribute('data-ck')).toBe('o:14')

  await open('sink:group:stock')
  await page.getByText('Through existing services').waitFor()
  expect((await rows.innerText()).split('\n')).toEqual(['shelves', 'UPDATE', 'services.stock.take()', 'stock.ts:12'])
  // The file is unchanged, so the page shows its source instead of a diff.
  await rows.click()
  await expect.poll(() => page.locator('.peek .target .no').innerText()).toBe('12')

  await open('sink:table:giftcards')
  await page.getByRole('button', { name: 'Schema', exact: true }).click()
  expect(await page.locator('.schema .ln').count()).toBe(4)
  await page.getByRole('button', { name: '002_gift_cards.sql:1' }).click()
  await page.locator('[data-diff="migrations/002_gift_cards.sql"]').waitFor()
})

test('shows a flow as groups and as a tree', async () => {
  const { page } = await openService()
  const pane = page.locator('#pane')
  await page.evaluate(`inside.selectNode('op:Mutation.redeemGiftCard')`)
  expect(await pane.locator('h3').allInnerTexts()).toEqual([
    'From',
    'Writes\n2',
    'Handlers\n1',
    'Services\n1',
    'Data access\n2',
    'Other effects\n2',
  ])
  await pane.getByRole('button', { name: 'orders', exact: false }).click()
  const path = page.locator('#phead .name')
  await expect.poll(() => path.innerText()).toBe('orders')
  for (const name of ['orderRepository.ts', 'GiftCardService.ts']) {
    await page.locator('#closeSel').click()
    await expect.poll(() => path.innerText()).toBe(name)
  }
  await page.getByRole('button', { name: 'Flow', exact: true }).click()
  await page.locator('#nodeMenu').click()
  await page.getByText('Show as tree').click()
  const names = pane.locator('.flowtree .name')
  const open = async () => (await names.allInnerTexts()).length
  expect(await open()).toBe(6)
  await pane.getByText('Collapse').click()
  expect(await open()).toBe(4)
  await pane.locator('.flowtree .caret').first().click()
  expect(await open()).toBe(5)
  await page.reload()
  await page.locator('.react-flow__node').first().waitFor()
  await page.evaluate(`inside.selectNode('${`file:${SERVICE}`}', 'flow')`)
  expect(await open()).toBe(6)
})
