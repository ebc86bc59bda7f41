import { expect, test } from 'vitest'
import type { FileNode } from '../../../common/records/map.ts'
import { fileKindWord } from './file-kind.ts'

test.each<[file: string, layer: FileNode['layer'], ui: FileNode['ui'], word: string]>([
  ['src/orders.test.ts', 'service', undefined, 'Test'],
  ['src/hooks/useCart.ts', 'ui', 'hook', 'Hook'],
  ['src/Cart.vue', 'ui', 'component', 'Component'],
  ['src/cart.css', 'ui', 'component', 'UI'],
  ['src/routes/orders.ts', 'entry', undefined, 'Handler'],
  ['src/counters.ts', 'other', undefined, 'File'],
  ['src/etl/orders.ts', 'warehouse', undefined, 'File'],
])('names the kind of %s', (file, layer, ui, word) => {
  expect(fileKindWord({ file, layer, ui })).toBe(word)
})
