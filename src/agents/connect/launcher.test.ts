import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { home } from '../../base/state/home.ts'
import { installCli, lastingProgram, selfCommand } from './launcher.ts'

test.each([
  ['/usr/bin/node', false, '/usr/bin/node /opt/quillmap.js'],
  ["/Ada's apps/node", false, "'/Ada'\\''s apps/node' /opt/quillmap.js"],
  ['/Quillo', true, 'ELECTRON_RUN_AS_NODE=1 /Quillo /opt/quillmap.js'],
])('returns a shell command for %s', (runtime, isDesktop, command) => {
  expect(selfCommand({ runtime, program: '/opt/quillmap.js', isDesktop })).toBe(command)
})

test("uses Homebrew's link to the latest version of Node.js", () => {
  const folder = scratchFolder()
  const program = join(folder, 'Cellar/node/22.3.0/bin/node')
  expect(lastingProgram(program)).toBe(program)
  writeFiles(folder, { 'opt/node/bin/node': '' })
  expect(lastingProgram(program)).toBe(join(folder, 'opt/node/bin/node'))
})

test('the command for agents passes its arguments on', () => {
  installCli()
  expect(() => execFileSync(home('bin/quillmap'), ['reply', 'a b'], { encoding: 'utf8', stdio: 'pipe' })).toThrow(
    'usage: quillmap reply',
  )
})
