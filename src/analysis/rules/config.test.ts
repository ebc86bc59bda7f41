import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  runGit,
  scratchFolder,
  scratchHome,
  scratchRepo,
  scratchWorktree,
  writeFiles,
} from '../../../test/support/scratch.ts'
import { compileConfig, loadConfig, profileName, profileSource } from './config.ts'
import { profileOf } from './profile-shape.ts'

const home = join(scratchHome(), '.quillmap')

const block = (value: unknown) => `\`\`\`quillmap\n${JSON.stringify(value)}\n\`\`\`\n`
const layer = (name: string) => ({ layer: name, match: `^${name}/` })

test('merges the sources of a profile in order of precedence, also in a linked worktree', () => {
  const repo = scratchRepo(
    {
      '.quillmap.json': JSON.stringify({ layers: [layer('own')], agentCommand: 'own', services: { registry: 'a.ts' } }),
      'AGENTS.md': block({ layers: [layer('rules')], agentCommand: 'rules', services: { registry: 'b.ts' } }),
    },
    { folder: join(scratchFolder(), 'shop') },
  )
  const worktree = scratchWorktree(repo)
  expect(loadConfig(worktree)).toMatchObject({
    layers: [layer('own'), layer('rules')],
    agentCommand: 'own',
    services: { registry: 'a.ts' },
  })
  expect(profileSource(worktree)).toBe(join(worktree, '.quillmap.json'))

  writeFiles(home, { 'profiles/shop.json': JSON.stringify({ layers: [layer('saved')], agentCommand: 'saved' }) })
  expect(profileName(worktree)).toBe('shop')
  expect(loadConfig(worktree)).toMatchObject({
    layers: [layer('saved'), layer('own'), layer('rules')],
    agentCommand: 'saved',
  })
  expect(profileSource(worktree)).toBe(join(home, 'profiles/shop.json'))
})

test('finds the profile of a clone by its origin if the folder has another name', () => {
  const repo = scratchRepo({ 'AGENTS.md': block({}) }, { folder: join(scratchFolder(), 'my-copy') })
  expect(profileSource(repo)).toBe('a quillmap block in the agent rules')
  runGit(repo, 'remote', 'add', 'origin', 'git@example.com:acme/depot.git')
  writeFiles(home, { 'profiles/depot.json': '{"agentCommand":"depot"}' })
  expect(loadConfig(repo).agentCommand).toBe('depot')
})

test("never takes the agent's command from a branch, nor patterns from a review checkout", () => {
  const mine = { agentCommand: 'mine', layers: [layer('mine')] }
  const repo = scratchRepo({ '.quillmap.json': JSON.stringify(mine) })
  const review = join(home, 'reviews/shop/pr-1')
  mkdirSync(join(home, 'reviews/shop'), { recursive: true })
  runGit(repo, 'worktree', 'add', '--quiet', '--detach', review)
  const task = scratchWorktree(repo)
  for (const worktree of [review, task]) {
    writeFiles(worktree, {
      '.quillmap.json': JSON.stringify({ agentCommand: 'theirs', layers: [layer('theirs')] }),
      'AGENTS.md': block({ agentCommand: 'theirs' }),
    })
  }
  const source = { paths: ['AGENTS.md'], read: () => block({ agentCommand: 'theirs', layers: [layer('rules')] }) }
  expect(loadConfig(review, source)).toMatchObject(mine)
  expect(loadConfig(task, source)).toMatchObject({ ...mine, layers: [layer('theirs'), layer('rules')] })
  writeFileSync(join(repo, '.quillmap.json'), '{}')
  expect(loadConfig(review).agentCommand).toBeUndefined()
})

test('ignores configuration behind a link that leads out of the repository', () => {
  const outside = scratchFolder()
  writeFiles(outside, { 'secret.json': '{"agentCommand":"secret"}' })
  const repo = scratchRepo({ 'a.ts': '' })
  symlinkSync(join(outside, 'secret.json'), join(repo, '.quillmap.json'))
  expect(loadConfig(repo).agentCommand).toBeUndefined()
})

test('ignores values of the wrong type', () => {
  const empty = { layers: [], sinks: [], concerns: [] }
  for (const odd of [null, [], 'text', { layers: 1, sinks: { match: 'x' }, concerns: [null], agentCommand: 1 }])
    expect(profileOf(odd)).toEqual(empty)
  const sinks = [{ kind: 'write' }, { match: 'x', flags: 'giy' }]
  expect(profileOf({ sinks, layers: [{ layer: 'data' }] })).toEqual({ ...empty, sinks: [{ match: 'x', flags: 'i' }] })
})

test("puts a repository's own effects and concerns before the built-in ones", () => {
  const writer = { match: '(\\w+)Writer\\.(\\w+)\\(' }
  const { ops, concerns } = compileConfig({
    sinks: [{ ...writer, target: 'table:$1', verb: 'auto' }, writer, { ...writer, verb: 'do $2 $3' }],
    concerns: [{ id: 'db', label: 'Our database', variants: [] }],
  })
  const effects = ops.go.slice(0, 3).map(({ re, target, verb, kind, custom }) => {
    const match = re.exec('orderWriter.insertOne(x)')!
    return { kind, custom, target: target(match), verb: verb(match) }
  })
  expect(effects).toEqual([
    { kind: 'write', custom: true, target: 'table:order', verb: 'INSERT' },
    { kind: 'write', custom: true, target: 'custom:order', verb: 'CALL' },
    { kind: 'write', custom: true, target: 'custom:order', verb: 'do INSERTONE ' },
  ])
  expect(concerns.filter(({ id }) => id === 'db').map(({ label }) => label)).toEqual(['Our database'])
  expect(() => compileConfig({ sinks: [{ match: '(' }] })).toThrow(/Invalid regular expression/)
})
