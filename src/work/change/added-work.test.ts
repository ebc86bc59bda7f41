import { existsSync, readFileSync, statSync } from 'node:fs'
import { expect, test } from 'vitest'
import { home } from '../../base/state/home.ts'
import { loadAdded, saveAdded } from './added-work.ts'

test('adds each change once, and removes it again', () => {
  saveAdded(['a', 'b'], true)
  const file = home('added-work.json')
  const before = [readFileSync(file, 'utf8'), statSync(file).ino]
  saveAdded(['a'], true)
  expect([readFileSync(file, 'utf8'), statSync(file).ino]).toEqual(before)
  saveAdded(['a', 'c'], false)
  expect([...loadAdded()]).toEqual(['b'])
  expect(existsSync(`${file}.lock`)).toBe(false)
})
