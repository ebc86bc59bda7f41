import { expect, test } from 'vitest'
import { repoFile } from './repo-file.ts'

const files = new Set(['src/app.tsx', 'src/new page.tsx', 'lib/a/util.ts', 'lib/b/util.ts', 'index.ts'])

test.each([
  ['src/app.tsx', 'src/app.tsx'],
  ['http://localhost:5173/src/app.tsx?t=17#top', 'src/app.tsx'],
  ['webpack-internal:///(app-pages-browser)/./src/app.tsx', 'src/app.tsx'],
  ['webpack://_N_E/./src/app.tsx', 'src/app.tsx'],
  ['/@fs/work/shop/src/app.tsx', 'src/app.tsx'],
  ['file:///work/shop/src/new%20page.tsx', 'src/new page.tsx'],
  ['../../app.tsx', 'src/app.tsx'],
  ['a/util.ts', 'lib/a/util.ts'],
  ['util.ts', undefined],
  ['/work/other/src/app.tsx', undefined],
  ['100%.ts', undefined],
  ['', undefined],
])('resolves %s to %s', (written, file) => {
  expect(repoFile(written, '/work/shop', files)).toBe(file)
})
