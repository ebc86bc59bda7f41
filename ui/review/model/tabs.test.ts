import { expect, test } from 'vitest'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { rowTabs } from '../pane/tab-row.ts'
import { defaultTab, panelTabs } from './tabs.ts'

test('opens a node with its most informative tab', () => {
  const analysis = sampleChange()
  const tabOf = (id: string) => defaultTab(analysis.nodes.find((node) => node.id === id)!, analysis)
  const ids = ['file:src/services/OrderService.ts', 'op:Mutation.placeOrder', 'sink:table:giftcards']
  expect([...ids, 'sink:http:payments.example'].map(tabOf)).toEqual(['code', 'flow', 'usages', 'usages'])

  analysis.ops = analysis.ops.filter((op) => op.kind === 'schema')
  expect(tabOf('sink:table:giftcards')).toBe('schema')
  // An unchanged service that the change calls uses the table, too.
  const op = {
    kind: 'read',
    target: 'table:giftcards',
    label: '',
    verb: '',
    fn: '',
    file: '',
    line: 1,
    code: '',
  } as const
  analysis.viaServices = [{ service: 'cards', file: '', fns: [], callers: [], ops: [op] }]
  expect(tabOf('sink:table:giftcards')).toBe('usages')
})

test('shows the tabs of the change next to those of a node, and none without a choice', () => {
  const tabs = panelTabs(sampleChange().nodes.find((node) => node.type === 'file')!)
  const labels = (node: typeof tabs, walk: boolean, agent: boolean) =>
    rowTabs(node, { walk, agent }).map((tab) => tab.label)
  expect(labels(tabs, true, true)).toEqual(['Code', 'Flow', 'Walkthrough', 'Agent'])
  expect(labels([], false, true)).toEqual(['Review', 'Agent'])
  expect(labels([], false, false)).toEqual([])
})
