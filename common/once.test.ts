import { expect, test } from 'vitest'
import { keeping } from './once.ts'

test('keeping calls the function once for each path, even if it finds nothing', () => {
  const asked: string[] = []
  const find = keeping((path): string | undefined => void asked.push(path))
  expect([find('a'), find('a'), find('b')]).toEqual([undefined, undefined, undefined])
  expect(asked).toEqual(['a', 'b'])
})
