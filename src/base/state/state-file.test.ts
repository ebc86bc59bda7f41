import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { stateFile } from './state-file.ts'

const isSound = (value: unknown) => Array.isArray(value) && value.every(Boolean)

test.each(['', '[1, 2', '\0\x07', '{}', '[null]'])('restores a damaged file from its copy: %j', (damaged) => {
  const folder = scratchFolder()
  const file = join(folder, 'a.json')
  const state = stateFile<number[]>(file, [], isSound)
  state.change(() => [1])
  state.change((list) => [...list, 2])
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  writeFiles(folder, { 'a.json': damaged })
  expect([state.read(), readFileSync(file, 'utf8')]).toEqual([[1, 2], '[1,2]'])
  expect(damaged === '' || readFileSync(`${file}.broken`, 'utf8') === damaged).toBe(true)
  writeFiles(folder, { 'a.json': damaged })
  expect(state.change((list) => [...list, 3])).toEqual([1, 2, 3])
  expect(warn).toHaveBeenLastCalledWith(`[quillmap] ${file} was damaged. Its last copy replaces it.`)

  writeFiles(folder, { 'a.json': damaged, 'a.json.copy': damaged })
  expect([state.read(), state.read()]).toEqual([[], []])
  expect(warn).toHaveBeenLastCalledWith(`[quillmap] ${file} was damaged. There is no copy of it.`)
})

test('copies a file of an earlier version when it is read, and accepts that the user deletes it', () => {
  const folder = scratchFolder()
  const file = join(folder, 'a.json')
  const state = stateFile<number[]>(file, [], isSound)
  expect(state.read()).toEqual([])
  expect(existsSync(file)).toBe(false)
  writeFiles(folder, { 'a.json': '[1]' })
  expect(state.read()).toEqual([1])
  expect(readFileSync(`${file}.copy`, 'utf8')).toBe('[1]')
  rmSync(file)
  expect(state.read()).toEqual([])
})
