import { expect, test } from 'vitest'
import { changeOf, createPlacement } from './placement.ts'

const changes = [
  { id: 'shop', path: '/code/shop', branch: 'main' },
  { id: 'inner', path: '/code/shop/worktrees/a', branch: 'a' },
  { id: 'other', path: '/code/shop-b', branch: 'b' },
]
const guessed = (dir: string) => ({ dir, pinned: false })
const pinned = (dir: string) => ({ dir, pinned: true })

test.each([
  ['belongs to no change if nothing is known about it', {}, undefined],
  ['belongs to the change whose agent opened it', { owner: guessed('/code/shop') }, 'shop'],
  ['belongs to the innermost of nested worktrees', { owner: guessed('/code/shop/worktrees/a/ui') }, 'inner'],
  ['belongs to the change that serves its page', { owner: guessed('/code/shop'), devDir: '/code/shop-b/ui' }, 'other'],
  [
    'belongs to its agent’s change if no other one serves its page',
    { owner: guessed('/code/shop'), devDir: '/code' },
    'shop',
  ],
  ['stays where the user put it', { owner: pinned('/code/shop'), devDir: '/code/shop-b' }, 'shop'],
  [
    'stays where the user put it, even if no change is there',
    { owner: pinned('/code'), devDir: '/code/shop-b' },
    undefined,
  ],
])('a tab %s', (_, known, id) => {
  expect(changeOf(known, changes)?.id).toBe(id)
})

test('assigns a page from another server to the change of the page that opened it', async () => {
  const tab = (id: string, opener?: string) => ({ id, url: 'https://shop.invalid/', title: '', ws: '', opener })
  const { tabsOf } = createPlacement({
    changes: () => changes,
    browserTabs: async () => [tab('sign-in', 'shop'), tab('unknown'), tab('shop')],
    tabOwner: (id) => (id === 'shop' ? pinned('/code/shop') : undefined),
  })
  expect((await tabsOf('shop')).tabs.map(({ id }) => id)).toEqual(['sign-in', 'shop'])
})
