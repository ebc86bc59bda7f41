import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runGit, scratchFolder, scratchHome, writeFiles } from '../../../test/support/scratch.ts'
import { createDemo } from './demo.ts'

// Each of these settings prevents or changes an ordinary commit.
const GLOBAL_SETTINGS = `
[user]
  useConfigOnly = true
[init]
  defaultBranch = trunk
[commit]
  gpgsign = true
[gpg]
  program = false
[core]
  hooksPath = ~/hooks
  excludesFile = ~/ignored
  attributesFile = ~/attributes
  autocrlf = true
  safecrlf = true
`

test("creates the sample repository once, regardless of the user's git settings", () => {
  const home = scratchHome()
  writeFiles(home, {
    '.gitconfig': GLOBAL_SETTINGS,
    'hooks/pre-commit': '#!/bin/sh\nexit 1\n',
    ignored: 'AGENTS.md\n',
    attributes: '* text eol=crlf\n',
  })
  chmodSync(join(home, 'hooks/pre-commit'), 0o755)
  const folder = createDemo(join(scratchFolder(), 'new', 'shop'))
  const git = (...args: string[]) => runGit(folder, ...args).trim()

  expect(git('log', '--format=%s|%an <%ae>|%D', 'HEAD').split('\n')).toEqual([
    'Gift cards: redeem a card against an order|Robin Vale <robin@acme-shop.example>|HEAD -> feature/gift-cards',
    'Orders: place and look up orders|Robin Vale <robin@acme-shop.example>|main',
  ])
  expect(git('status', '--porcelain')).toBe('')
  expect(git('ls-tree', '-r', '--name-only', 'main').split('\n')).toHaveLength(11)
  expect(git('diff', '--name-status', '--no-renames', 'main').split('\n')).toEqual([
    'A\tmigrations/002_gift_cards.sql',
    'M\tschema.graphql',
    'A\tsrc/repositories/giftCardRepository.ts',
    'M\tsrc/repositories/orderRepository.ts',
    'A\tsrc/resolvers/Mutation/redeemGiftCard.ts',
    'A\tsrc/services/GiftCardService.ts',
    'M\tsrc/services/OrderService.ts',
  ])
  expect(readFileSync(join(home, '.gitconfig'), 'utf8')).toBe(GLOBAL_SETTINGS)

  expect(() => createDemo(folder)).toThrow(`${folder} already exists and isn't empty.`)
  expect(git('rev-list', '--count', 'HEAD')).toBe('2')
})
