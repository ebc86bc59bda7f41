import { readFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { home } from '../../base/state/home.ts'
import {
  changeRepos,
  forgetGone,
  loadNotAProblem,
  loadState,
  saveArchived,
  saveDismissed,
  saveNotAProblem,
  saveRiskMark,
  saveSnapshots,
  saveViewed,
} from './work-state.ts'

test('stores each kind of mark, and removes it with the last one of its change', () => {
  changeRepos(() => ['/r', '/r'])
  writeFileSync(home('workspace.json'), JSON.stringify({ ...loadState(), ofAnotherVersion: 1 }))
  saveArchived({ w: { at: 1, sig: null, branch: 'b' } })
  saveViewed('w', { 'a.ts': 'h' })
  saveViewed('v', {})
  saveSnapshots('w', {})
  saveDismissed('w', ['i'])
  saveDismissed('w', [])
  saveRiskMark('w', 'r1', 'checked')
  saveRiskMark('w', 'r2', 'wrong')
  saveRiskMark('w', 'r1')
  saveRiskMark('v', 'r1')
  expect(JSON.parse(readFileSync(home('workspace.json'), 'utf8'))).toEqual({
    repos: ['/r'],
    ofAnotherVersion: 1,
    archived: { w: { at: 1, sig: null, branch: 'b' } },
    viewed: { w: { 'a.ts': 'h' } },
    snapshots: { w: {} },
    dismissed: {},
    riskMarks: { w: { r2: 'wrong' } },
  })
})

test('ignores invalid entries without losing the others', () => {
  const broken = {
    repos: ['/r', null, 5],
    archived: null,
    viewed: { w: null, v: { 'a.ts': 'h', 'b.ts': 1 }, u: { 'a.ts': 'h' } },
    dismissed: { w: 3, v: ['i'] },
  }
  writeFileSync(home('workspace.json'), JSON.stringify(broken))
  const sound = { repos: ['/r'], archived: {}, viewed: { u: { 'a.ts': 'h' } }, dismissed: { v: ['i'] } }
  expect(loadState()).toEqual(sound)
  saveDismissed('w', ['j'])
  expect(loadState()).toEqual({ ...sound, dismissed: { v: ['i'], w: ['j'] } })
})

test('restores the projects if the file has lost them, but accepts marks without any', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  changeRepos(() => ['/r'])
  const stored = loadState()
  for (const damaged of ['{"dismissed":{}}', '{"repos":"/r"}']) {
    writeFileSync(home('workspace.json'), damaged)
    expect(changeRepos((repos) => [...repos])).toEqual(['/r'])
    expect(loadState()).toEqual(stored)
  }
  expect(warn).toHaveBeenCalled()
  for (const file of ['workspace.json', 'workspace.json.copy']) writeFileSync(home(file), '{"dismissed":{"v":["j"]}}')
  expect(loadState()).toEqual({ dismissed: { v: ['j'] } })
})

test('keeps the last 20 headlines of risks that were no problem, each once', () => {
  for (let n = 1; n <= 21; n++) saveNotAProblem('w', `${n}`, true)
  saveNotAProblem('w', '5', true)
  saveNotAProblem('w', '6', false)
  expect(loadNotAProblem('w')).toEqual([...'2 3 4 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 5'.split(' ')])
})

test("forgets the marks of deleted changes that the user hasn't looked at for long", () => {
  const state = {
    repos: ['/r'],
    viewed: { here: { a: 'h' }, recent: { a: 'h' }, old: { a: 'h' }, unknown: { a: 'h' } },
    snapshots: { here: { 'a\0at': '10' }, recent: { 'a\0at': '90' }, old: { 'a\0at': '10', a: 'h' } },
    dismissed: { old: ['i'], unknown: ['i'] },
  }
  writeFileSync(home('workspace.json'), JSON.stringify(state))
  const isGone = (id: string) => id !== 'here'
  forgetGone(isGone, 50)
  expect(Object.keys(loadState().viewed ?? {})).toEqual(['here', 'recent', 'unknown'])
  expect(loadState()).toMatchObject({ dismissed: { unknown: ['i'] }, snapshots: { here: {}, recent: {} } })
  // If the time of the last look is unknown, the period starts when the change was first missed.
  forgetGone(isGone, Date.now() + 1)
  expect(loadState()).toMatchObject({ repos: ['/r'], viewed: { here: { a: 'h' } }, dismissed: {}, missed: {} })
  expect(Object.keys(loadState().viewed ?? {})).toEqual(['here'])
})
