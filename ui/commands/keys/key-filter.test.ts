import { expect, onTestFinished, test, vi } from 'vitest'
import { matchingRows, orderGroups } from './key-filter.ts'
import { KEY_SHEET_GROUPS } from './key-sheet-groups.ts'

test('puts the group for the current context after the essentials', () => {
  const names = orderGroups(KEY_SHEET_GROUPS, 'Map').map(({ name }) => name)
  const others = ['Navigate', 'Diff', 'Ask & review', 'Files & tree', 'Walkthrough', 'Panels']
  expect(names).toEqual(['Essentials', 'Map', ...others])
})

test.each([
  ['cmd shift', ['Review a branch or PR']],
  ['space', ['Next step', 'Previous step']],
  ['Archive LIST', ['Archive or restore']],
  ['constructor', []],
  ['ctrl settings', ['Settings']],
])('finds for "%s": %j', (text, labels) => {
  vi.stubGlobal('navigator', { platform: 'Linux x86_64' })
  onTestFinished(() => void vi.unstubAllGlobals())
  expect(matchingRows(KEY_SHEET_GROUPS, text).map(({ row }) => row[1])).toEqual(labels)
})
