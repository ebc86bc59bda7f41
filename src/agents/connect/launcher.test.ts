import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { home } from '../../base/state/home.ts'
import { installCli, selfCommand } from './launcher.ts'

test.each([
  ['/usr/bin/node', false, '/usr/bin/node /opt/quillmap.js'],
  ["/Ada's apps/node", false, "'/Ada'\\''s apps/node' /opt/quillmap.js"],
  ['/Quillo', true, 'ELECTRON_RUN_AS_NODE=1 /Quillo /opt/quillmap.js'],
])('%s runs the program from any shell', (runtime, isDesktop, command) => {
  expect(selfCommand({ runtime, program: '/opt/quillmap.js', isDesktop })).toBe(command)
})

test('the command that agents are told to run passes its arguments on', () => {
  installCli()
  expect(() => execFileSync(home('bin/quillmap'), ['reply', 'a b'], { encoding: 'utf8', stdio: 'pipe' })).toThrow(
    'usage: quillmap reply',
  )
})
