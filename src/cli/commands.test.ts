import { expect, test } from 'vitest'
import { usageText } from './commands.ts'

test('the usage text lists every command with its description in one column', () => {
  expect(usageText()).toBe(`Quillo — see what your coding agents changed

  quillmap up [repo...] [--open] [--agent "<cmd>"]   start the app; every agent session gets a tab
  quillmap demo [dir]                                create a small sample repo with a feature branch to try Quillo on
  quillmap profile [repo] [--save]                   suggest a profile from the code (--save to use it)
  quillmap scan [repo] [--json]                      codebase atlas: stack, tables, conventions, rules
  quillmap analyze [repo] [--base <ref>]             one diff's analysis as JSON`)
})
