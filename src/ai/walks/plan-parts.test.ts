import { expect, test } from 'vitest'
import { placeFiles, readParts, refreshPlan, splitLargeParts } from './plan-parts.ts'

const files = (count: number, folder = 'src') => Array.from({ length: count }, (_, n) => `${folder}/f${n + 10}.ts`)

test('puts each file into one part, wherever the model listed it', () => {
  const list = ['api/orders/a.ts', 'api/orders/b.ts', 'ui/cart/c.ts', 'ui/cart/d.ts', 'readme.md']
  const answer = {
    parts: [
      { title: ' Orders ', goal: 'Takes orders', files: [1, '3', 9, 1, null] },
      { title: 'Cart', files: [3, 4] },
      { title: 'Orders', goal: 7, files: [5] },
      { title: '', files: [2] },
      { title: 'Nothing new', files: [1] },
    ],
  }
  expect(readParts(answer, list)).toEqual([
    { title: 'Orders', goal: 'Takes orders', files: ['api/orders/a.ts', 'ui/cart/c.ts', 'api/orders/b.ts'] },
    { title: 'Cart', goal: '', files: ['ui/cart/d.ts'] },
    // Texts about a part are stored by its title.
    { title: 'Orders 2', goal: '', files: ['readme.md'] },
  ])
  expect(readParts('no', list).map(({ title }) => title)).toEqual(['api/orders', 'ui/cart', 'Top level'])
})

test('splits a large part into several of similar size', () => {
  const sizes = (count: number) =>
    splitLargeParts([{ title: 'All', goal: '', files: files(count) }]).map(
      (part) => `${part.title}: ${part.files.length}`,
    )
  expect(sizes(24)).toEqual(['All: 24'])
  expect(sizes(25)).toEqual(['All, part 1: 13', 'All, part 2: 12'])
  expect(sizes(41)).toEqual(['All, part 1: 14', 'All, part 2: 14', 'All, part 3: 13'])
})

test('updates a plan until more than a third of the files are new', () => {
  const all = files(40)
  const plan = (known: number) => ({
    parts: [
      { title: 'One', goal: '', files: all.slice(0, known) },
      { title: 'Gone', goal: '', files: ['old.ts'] },
    ],
    smallEdits: [],
    model: 'm',
    at: 1,
  })
  expect(refreshPlan(plan(27), all, ['s.ts'])).toEqual({
    ...plan(0),
    parts: [{ title: 'One', goal: '', files: all }],
    smallEdits: ['s.ts'],
  })
  expect(refreshPlan(plan(26), all, [])).toBeUndefined()
  expect(refreshPlan(plan(0), ['old2.ts'], [])).toBeUndefined()
  expect(placeFiles(plan(1).parts, ['a/b.ts'])[0]?.files).toContain('a/b.ts')
})
