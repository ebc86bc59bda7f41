import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, scratchHome, writeFiles } from '../../../test/support/scratch.ts'
import { cli, guarded, home, PKG_ROOT, packageRoot } from './home.ts'

const person = scratchHome()

test('the state folder is the one named by the environment, else a folder at home', () => {
  process.env.QUILLMAP_HOME = '/elsewhere/state'
  expect(home()).toBe('/elsewhere/state')
  expect(home('snapshots', 'abc')).toBe('/elsewhere/state/snapshots/abc')
  expect(cli()).toBe('/elsewhere/state/bin/quillmap')

  process.env.QUILLMAP_HOME = ''
  expect(home('server.json')).toBe(join(person, '.quillmap', 'server.json'))
  expect(cli()).toBe('~/.quillmap/bin/quillmap')
})

test('guarded folders are those that macOS asks about, and what lies in them', () => {
  const asked = [join(person, 'Documents'), join(person, 'Documents', 'work'), '/Volumes/Data/x']
  const free = [person, join(person, 'Documents-old'), join(person, 'code'), '/Volumes2']
  expect(asked.map(guarded)).toEqual([true, true, true])
  expect(free.map(guarded)).toEqual([false, false, false, false])
})

test('the installation folder is the nearest one with the manifest, else the root', () => {
  const folder = scratchFolder()
  writeFiles(folder, { 'app/package.json': '{}', 'app/dist/bin/x.js': '', 'loose/x.js': '' })
  expect(packageRoot(join(folder, 'app', 'dist', 'bin'))).toBe(join(folder, 'app'))
  expect(packageRoot(join(folder, 'loose'))).toBe('/')
  expect(PKG_ROOT).toBe(join(import.meta.dirname, '../../..'))
})
