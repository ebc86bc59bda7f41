import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { groupBy } from '../common/group-by.ts'
import { analyze } from '../src/analysis/analyze.ts'
import { applicationText, filesOf } from './support/applications.ts'
import { scratchRepo, writeFiles } from './support/scratch.ts'

// Each text in `applications/` is a small application as people write them. It begins with all that the map has to say of a
// change to it. The files follow, each under its path (`=== src/main.ts`); lines that begin with "+" or "-" are the change.
const folder = new URL('applications/', import.meta.url)

test.each(readdirSync(folder))('knows what a change reaches, writes and breaks in %s', (name) => {
  const text = applicationText(name)
  const repo = scratchRepo(filesOf(text, '-'))
  writeFiles(repo, filesOf(text, '+'))
  expect(told(repo)).toEqual(text.slice(0, text.indexOf('\n===')).trim().split('\n'))
})

/**
 * The routes and jobs that the change adds or reaches, what it does with tables from now on, the callers that break, and the
 * written rules that it does.
 */
function told(repo: string): string[] {
  const { entries, ops, impacted, patterns } = analyze(repo)
  const writes = ops.filter(({ kind, target }) => target.startsWith('table:') && kind !== 'read')
  const tables = [...groupBy(writes, ({ verb, label }) => `${verb} ${label}`)].map(([what, uses]) => {
    const changes = new Set(uses.map(({ change }) => change))
    return `${changes.size > 1 ? 'changes' : changes.has('added') ? 'begins' : 'stops'} ${what}`
  })
  const held = patterns.filter(({ verdict }) => verdict === 'violates' || verdict === 'check')
  const broken = impacted.filter(({ impact }) => impact.kind === 'breaks')
  return [
    ...entries.map(({ key, change }) => `${change === 'added' ? 'adds' : 'reaches'} ${key}`).sort(),
    ...tables.sort(),
    ...broken.map(({ file, impact }) => `breaks ${file}: ${impact.symbols.map(({ code }) => code).join(' ')}`).sort(),
    ...held.map(({ title }) => `warns ${title}`).sort(),
  ]
}
