import { expect, test } from 'vitest'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { EffectOp } from '../../../common/records/findings.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { dataEffectsOfChange, effectPhrases, tableShapeLine } from './data-effects.ts'

/** Parses operations like "+INSERT orders". */
function ops(...texts: string[]): EffectOp[] {
  return texts.map((text, line) => {
    const [verb = '', table] = text.slice(1).split(' ')
    const kind = verb === 'SELECT' ? 'read' : /CREATE|ALTER|DROP/.test(verb) ? 'schema' : 'write'
    const change = text[0] === '+' ? 'added' : 'removed'
    return { kind, verb, target: `table:${table}`, change, file: 'a.ts', line, fn: null, code: '' }
  })
}

test.each([
  ['new', 'Now inserts · now updates', ['+UPSERT t']],
  ['new', 'Now inserts rows', ['+INSERT t']],
  ['new', 'New table · now inserts', ['+CREATE t', '+INSERT t']],
  ['changed', 'Inserts differently', ['+INSERT t', '-INSERT t']],
  ['changed', 'Schema changes · no longer deletes', ['+ALTER t', '-DELETE t']],
  ['gone', 'No longer deletes', ['-DELETE t']],
])('describes a table that is %s: %s', (group, text, texts) => {
  const { writes } = dataEffectsOfChange({ ...sampleChange(), ops: ops(...texts) }, null)
  expect(writes.map((write) => [write.group, write.parts.map((part) => part.text).join(' · ')])).toEqual([
    [group, text],
  ])
})

test('lists the places of removed and edited writes', () => {
  const [removed, edited, added] = ops('-DELETE t', '-INSERT t', '+INSERT t')
  const changed = [removed!, { ...edited!, isEdited: true as const }, { ...added!, isEdited: true as const }]
  expect(dataEffectsOfChange({ ...sampleChange(), ops: changed }, null).writes[0]?.locs).toEqual([
    { file: 'a.ts', line: 0, isRemoved: true },
    { file: 'a.ts', line: 2, isRemoved: false },
  ])
})

test('recognizes tables, and lists a written table only as written', () => {
  const analysis = {
    ...sampleChange(),
    ops: ops(
      '+SELECT orders',
      '+INSERT orders',
      '-SELECT users',
      '+SELECT unnest',
      '+SELECT f(x)',
      '+INSERT this.rows',
      '+SELECT alias',
    ),
  }
  const atlas = {
    tables: [
      { key: 'users', name: 'Users' },
      { key: 'orders', name: 'orders' },
    ],
  } as Atlas
  const names = (known: Atlas | null) => {
    const { writes, reads, other } = dataEffectsOfChange(analysis, known)
    return [
      writes.map((write) => write.table),
      reads.map((read) => [read.name, read.gone]),
      other.map((each) => each.name),
    ]
  }
  expect(names(null)).toEqual([
    ['orders'],
    [
      ['alias', false],
      ['users', true],
    ],
    ['this.rows'],
  ])
  expect(names(atlas)).toEqual([['orders'], [['users', true]], ['this.rows']])
})

test('describes effects and new columns in one line', () => {
  const analysis = sampleChange()
  const all = analysis.nodes.map((node) => node.id)
  expect(effectPhrases(analysis, all)).toEqual([
    'writes 2 tables',
    'calls payments.example',
    'emits gift-card.redeemed',
  ])
  expect(effectPhrases(analysis, ['file:src/repositories/orderRepository.ts'])).toEqual(['writes orders'])
  expect(tableShapeLine(analysis, 'gift_cards')).toBe('Columns: code, balance')
  analysis.files[0]!.hunks[0]!.lines = [
    { t: '+', newNo: 1, text: 'ALTER TABLE public."orders" ADD COLUMN IF NOT EXISTS credit numeric(8);' },
  ]
  expect(tableShapeLine({ ...analysis }, 'orders')).toBe('Adds credit numeric(8)')
})
