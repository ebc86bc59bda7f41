import { expect, test } from 'vitest'
import { usageText } from './commands.ts'

test('lists every command in the usage text', () => {
  expect(usageText()).toBe(`Quillo — see what your coding agents changed

  quillmap up [repo...] [--open] [--agent "<cmd>"]   start the app; every agent session gets a tab
  quillmap add <repo>                                watch another repo (only added repos are watched)
  quillmap review <branch|#PR|PR URL> [repo]         review someone's branch or PR (checked out separately)
  quillmap hooks [--install claude|codex|cursor]     connect agents so they get your review comments
  quillmap service [install|uninstall|status]        keep Quillo running in the background (starts at login)
  quillmap notify [--agent codex]                    what the hooks run (pings the app, never blocks)
  quillmap diagnostics [dir]                         save recent logs to send when something goes wrong
  quillmap demo [dir]                                create a small sample repo with a feature branch to try Quillo on
  quillmap profile [repo] [--save]                   suggest a profile from the code (--save to use it)
  quillmap scan [repo] [--json]                      codebase atlas: stack, tables, conventions, rules
  quillmap analyze [repo] [--base <ref>]             one diff's analysis as JSON
  quillmap export [repo] --out review.html [--workspace]   static, shareable snapshot
  quillmap comments [repo]                           open review comments as an agent prompt
  quillmap resolve <id> [repo] [--note "..."]        mark a comment handled (agents run this)
  quillmap reply <id> [repo] --note "..."            answer a comment and leave it open (agents run this)
  quillmap share [repo] --note "..." [--image p]     show the reviewer something, e.g. a screenshot (agents run this)
      reply, resolve and share take --image path[::caption], repeatable, png/jpg/webp/gif up to 20MB or mp4/webm/mov up to 300MB;
      a video path written in --note is attached too
  quillmap ask [repo] --question "..." --option "A" --option "B[::what it means]" [--multi]
                                                    ask the reviewer to choose; repeat --question for more (agents run this)
  quillmap open <url> [repo]                         open a page in the Quillo browser, shown on this worktree (agents run this)
  quillmap account                                   who's signed in on this machine`)
})
