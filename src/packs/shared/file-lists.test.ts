import { expect, test } from 'vitest'
import { fileListOf, settingsIn } from './file-lists.ts'

test('reads the settings for imports from the version that a list belongs to', () => {
  const paths = ['orders.ts', 'tsconfig.json']
  const now = fileListOf(paths, () => 'now')
  const before = fileListOf(paths, () => 'before', 'before')
  expect([now, before].map((files) => settingsIn(files)?.('tsconfig.json'))).toEqual(['now', 'before'])
})
