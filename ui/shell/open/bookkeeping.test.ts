import { expect, test } from 'vitest'
import type { WorkItem } from '../../../common/records/work.ts'
import { openModules, playEngine } from '../../../test/support/page/page.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'
import { hasMovedOn } from './bookkeeping.ts'

const summary = { ...workItem('a').summary!, filesChanged: 3, linesAdded: 40, linesRemoved: 2 }
const entry = { at: 0, branch: 'a', sig: '3|40|2|1', key: 'then' }

test.each([
  ['the same work', entry, {}, false],
  ['another edit or commit', entry, { workKey: 'now' }, true],
  ['other counts', entry, { ahead: 2 }, true],
  ['no analysis now', entry, { summary: null }, false],
  ['no analysis then', { ...entry, sig: null }, { ahead: 2 }, false],
])('restores an archived change if it has new work: %s', (_, entry, now, moved) => {
  expect(hasMovedOn(entry, { ...workItem('a', { summary, workKey: 'then' }), ...now })).toBe(moved)
})

type Modules = typeof import('./bookkeeping.ts') & typeof import('../../core/state/state.ts')

test('keeps a change open until it is archived or ends, even if it belongs to another project', async () => {
  const [page, modules] = await openModules<Modules>(
    ['shell/open/bookkeeping.ts', 'core/state/state.ts'],
    '<div id="toast" hidden></div><div id="atlasView"></div><div id="reviewView"><div class="mapwrap"></div><aside></aside></div>',
  )
  await page.route('**/api/**', (route) => route.fulfill({ json: { ok: true } }))
  const [a, b, c] = ['a', 'b', 'c'].map((id) => workItem(id, { version: 0, repoPath: id === 'c' ? '/other' : '/one' }))
  const opened = await modules.evaluate(
    async ({ applyChanges, archiveChanges, restoreChanges, makeCurrent, ...state }, [a, b, c]) => {
      const { archivedChanges, listFlags, pageState, projectState } = state
      const opened: (string | null)[] = []
      const note = () => opened.push(pageState.openId)
      listFlags.repoList = ['/one', '/other']
      await applyChanges([a!, b!, c!])
      note()
      // The user may open a change of another project.
      makeCurrent('c')
      await applyChanges([a!, b!, c!])
      note()
      await applyChanges([a!, b!])
      note()
      archiveChanges(['a'])
      note()
      restoreChanges(['a'])
      note()
      archiveChanges(['a', 'b'])
      note()
      return { opened, project: projectState.project, archived: [...archivedChanges.keys()] }
    },
    [a, b, c],
  )
  expect(opened).toEqual({ opened: ['a', 'c', 'a', 'b', 'b', 'atlas'], project: '/one', archived: ['a', 'b'] })
  expect(await page.locator('#toast').textContent()).toBe('Archived 2 changes · Undo')
})

test('reopens a change that comes back, unless the user has opened another one', async () => {
  const [, modules] = await openModules<Modules>(
    ['shell/open/bookkeeping.ts', 'core/state/state.ts'],
    '<div id="toast" hidden></div><div id="atlasView"></div><div id="reviewView"><div class="mapwrap"></div><aside></aside></div>',
  )
  const works = ['a', 'b', 'c'].map((id) => workItem(id, { version: 0 }))
  const opened = await modules.evaluate(async ({ applyChanges, makeCurrent, pageState }, [a, b, c]) => {
    const opened: (string | null)[] = []
    for (const others of [[], ['b', 'a']]) {
      await applyChanges([a!, b!, c!])
      makeCurrent('c')
      await applyChanges([a!, b!])
      others.forEach(makeCurrent)
      await applyChanges([a!, b!, c!])
      opened.push(pageState.openId)
    }
    return opened
  }, works)
  expect(opened).toEqual(['c', 'a'])
})

test('reopens a change that comes back, unless the user is already writing about another one', async () => {
  const [a, b] = [workItem('a'), workItem('b')]
  const { page, answers, tell } = await playEngine([a, b])
  const list = async (changes: WorkItem[], open: string) => {
    answers['/api/sessions'] = listReply(changes)
    await tell('sessions', changes)
    await page.locator(`#sessions [data-s="${open}"][aria-selected=true]`).waitFor()
  }
  await list([b], 'b')
  await list([a, b], 'a')
  await list([b], 'b')
  await page.getByText('Comment on this change').click()
  await page.keyboard.type('For b')
  await list([a, b], 'b')
  await page.keyboard.type(' only')
  expect(await page.locator('#atext').inputValue()).toBe('For b only')
})

test('marks a change with new work, even if all counts are the same', async () => {
  const [a, b] = [workItem('a'), workItem('b')]
  const { page, tell } = await playEngine([a, b])
  await page.locator('#sessions').getByText('Change b').click()
  expect(await page.locator('#sessions .unseen').count()).toBe(0)
  await tell('sessions', [{ ...a, workKey: 'later' }, b])
  await page.locator('#sessions .unseen').getByText('Change a').waitFor()
})
