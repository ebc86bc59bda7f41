import { expect, test } from 'vitest'
import { usageText } from './commands.ts'

test('the usage text lists every command with its description in one column', () => {
  expect(usageText()).toBe(`Quillo — see what your coding agents changed

  quillmap up [repo...] [--open] [--agent "<cmd>"]   start the app; every agent session gets a tab
  quillmap hooks [--install claude|codex|cursor]     connect agents so they get your review comments
  quillmap demo [dir]                                create a small sample repo with a feature branch to try Quillo on
  quillmap profile [repo] [--save]                   suggest a profile from the code (--save to use it)
  quillmap scan [repo] [--json]                      codebase atlas: stack, tables, conventions, rules
  quillmap analyze [repo] [--base <ref>]             one diff's analysis as JSON
  quillmap comments [repo]                           open review comments as an agent prompt
  quillmap resolve <id> [repo] [--note "..."]        mark a comment handled (agents run this)
  quillmap reply <id> [repo] --note "..."            answer a comment and leave it open (agents run this)
  quillmap share [repo] --note "..." [--image p]     show the reviewer something, e.g. a screenshot (agents run this)
      reply, resolve and share take --image path[::caption], repeatable, png/jpg/webp/gif up to 20MB or mp4/webm/mov up to 300MB;
      a video path written in --note is attached too
  quillmap ask [repo] --question "..." --option "A" --option "B[::what it means]" [--multi]
                                                    ask the reviewer to choose; repeat --question for more (agents run this)`)
})
