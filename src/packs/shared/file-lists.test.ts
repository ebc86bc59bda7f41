import { setImmediate as turn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { heapMb } from '../../../test/support/heap.ts'
import { fileListOf, settingsIn } from './file-lists.ts'

test('reads the settings for imports from the version that a list belongs to', () => {
  const paths = ['orders.ts', 'tsconfig.json']
  const now = fileListOf(paths, () => 'now')
  const before = fileListOf(paths, () => 'before', 'before')
  expect([now, before].map((files) => settingsIn(files)?.('tsconfig.json'))).toEqual(['now', 'before'])
})

test("doesn't keep the function that reads the settings after the analysis", async () => {
  const before = heapMb()
  for (let n = 0; n < 100; n++) {
    const texts = Buffer.alloc(1024 * 1024, `${n}`).toString()
    fileListOf([`order-${n}.ts`], () => texts)
  }
  await turn()
  expect(heapMb() - before).toBeLessThan(30)
})
