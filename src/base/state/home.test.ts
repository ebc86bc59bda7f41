import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, scratchHome, writeFiles } from '../../../test/support/scratch.ts'
import { cli, guarded, home, PKG_ROOT, packageRoot } from './home.ts'

const person = scratchHome()

test('takes the state folder from the environment, or else uses one in the home folder', () => {
  process.env.QUILLMAP_HOME = '/elsewhere/state'
  expect(home()).toBe('/elsewhere/state')
  expect(home('snapshots', 'abc')).toBe('/elsewhere/state/snapshots/abc')
  expect(cli()).toBe('/elsewhere/state/bin/quillmap')

  process.env.QUILLMAP_HOME = ''
  expect(home('server.json')).toBe(join(person, '.quillmap', 'server.json'))
  expect(cli()).toBe('~/.quillmap/bin/quillmap')
})

test('recognizes folders that macOS asks permission for, with their subfolders', () => {
  const asked = [join(person, 'Documents'), join(person, 'Documents', 'work'), '/Volumes/Data/x']
  const free = [person, join(person, 'Documents-old'), join(person, 'code'), '/Volumes2']
  expect(asked.map(guarded)).toEqual([true, true, true])
  expect(free.map(guarded)).toEqual([false, false, false, false])
})

test('finds the nearest folder with a package.json, or else the root', () => {
  const folder = scratchFolder()
  writeFiles(folder, { 'app/package.json': '{}', 'app/dist/bin/x.js': '', 'loose/x.js': '' })
  expect(packageRoot(join(folder, 'app', 'dist', 'bin'))).toBe(join(folder, 'app'))
  expect(packageRoot(join(folder, 'loose'))).toBe('/')
  expect(PKG_ROOT).toBe(join(import.meta.dirname, '../../..'))
})
