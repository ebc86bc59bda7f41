import { describe, expect, test } from 'vitest'
import type { MapNode } from '../../../common/records/map.ts'
import { nextFile } from '../../shell/files/steps/next-file.ts'
import { codeMarked } from '../../text/code-marks.ts'
import { nextBox } from './next-box.ts'
import { nextVisit, type Place, type Visits, withVisit } from './visits.ts'

describe('history', () => {
  const place = (name: string): Place => ({ change: name[0]!, path: [name], tab: 'code', y: 0 })
  const visit = (names: string[]) =>
    names.reduce<Visits>((visits, name) => withVisit(visits, place(name)), { places: [], at: -1 })
  const names = ({ places }: Visits) => places.map(({ path }) => path[0])

  test('drops the places ahead of a new one, and the oldest of more than a hundred', () => {
    expect(names(withVisit({ ...visit(['a1', 'a2', 'a3']), at: 0 }, place('a4')))).toEqual(['a1', 'a4'])
    const many = visit(Array.from({ length: 101 }, (_, at) => `a${at}`))
    expect([many.at, many.places.length, many.places[0]!.path[0]]).toEqual([99, 100, 'a1'])
  })

  test('adds one place for a series of small moves, and none for a redraw', () => {
    const moved = withVisit(visit(['a1', 'a2']), place('a3'), true)
    expect(names(moved)).toEqual(['a1', 'a3'])
    expect(withVisit(moved, { ...place('a3'), y: 200 })).toBe(moved)
  })

  test('skips a place whose change is gone', () => {
    const visits = visit(['a1', 'b1', 'c1'])
    const isThere = ({ change }: Place) => change !== 'b'
    expect(nextVisit(visits, -1, isThere)).toBe(0)
    expect(nextVisit({ ...visits, at: 0 }, -1, isThere)).toBe(-1)
  })
})

test.each([
  ['ArrowRight', 'entry', undefined, 'high'],
  ['ArrowRight', 'entry', ['low'], 'low'],
  ['ArrowLeft', 'low', undefined, 'entry'],
  ['ArrowDown', 'high', undefined, 'low'],
  ['ArrowDown', 'low', undefined, undefined],
  ['ArrowUp', null, undefined, 'entry'],
])('moves on the map with %s from %s, with the flow %j, to %s', (key, from, flow, to) => {
  const node = (id: string, col: number) => ({ id, col, type: id === 'entry' ? 'entry' : 'file' }) as MapNode
  const map = {
    nodes: [node('low', 2), node('high', 2), node('entry', 1)],
    positions: new Map([
      ['low', { x: 1, y: 90 }],
      ['high', { x: 1, y: 10 }],
      ['entry', { x: 0, y: 50 }],
    ]),
    edges: ['low', 'high', 'folded'].map((id) => ({ from: 'entry', to: id })),
  }
  expect(nextBox(map, key, from, flow && new Set(flow))).toBe(to)
})

test.each([
  ['b', 1, 'acd', 'c'],
  ['d', 1, 'ab', 'a'],
  ['d', 1, '', undefined],
  ['a', -1, 'cd', 'd'],
  ['c', -1, 'abd', 'b'],
  [undefined, 1, 'bd', 'b'],
  [undefined, -1, 'bd', 'd'],
] as const)('steps from file %s by %i, with "%s" still to view, to %s', (current, step, left, next) => {
  expect(nextFile([...'abcd'], current, step, (path) => left.includes(path), true)).toBe(next)
})

test('stops at the ends unless it wraps around', () => {
  const all = () => true
  expect(nextFile([...'abcd'], 'd', 1, all, false)).toBeUndefined()
  expect(nextFile([...'abcd'], 'a', -1, all, false)).toBeUndefined()
  expect(nextFile([...'abcd'], undefined, -1, all, false)).toBeUndefined()
})

test.each([
  ['run [npm test] first', 'run `npm test` first'],
  ['so: []', 'so: ``'],
  ['so: [a()\nb()] now', 'so: \n```\na()\nb()\n```\n now'],
  ['[a()\nb()\n]', '```\na()\nb()\n```'],
])('marks the selection of %j as code: %j', (text, marked) => {
  const value = text.replace(/[[\]]/g, '')
  const selectionStart = text.indexOf('[')
  const selectionEnd = text.indexOf(']') - 1
  const code = codeMarked({ value, selectionStart, selectionEnd })
  expect(value.slice(0, selectionStart) + code + value.slice(selectionEnd)).toBe(marked)
})
