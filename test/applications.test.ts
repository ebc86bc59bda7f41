import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { groupBy } from '../common/group-by.ts'
import { analyze } from '../src/analysis/analyze.ts'
import { applicationText, filesOf } from './support/applications.ts'
import { scratchRepo, writeFiles } from './support/scratch.ts'

// Each file in `applications/` contains a small application with a change. It starts with the expected map of the change, as
// `summaryOf` returns it. The application's files follow, each below its path (`=== src/main.ts`), with "+" and "-" at the
// start of changed lines.
const folder = new URL('applications/', import.meta.url)

test.each(readdirSync(folder))('finds the routes, tables, callers and rules that the change affects in %s', (name) => {
  const text = applicationText(name)
  const repo = scratchRepo(filesOf(text, '-'))
  writeFiles(repo, filesOf(text, '+'))
  expect(summaryOf(repo)).toEqual(text.slice(0, text.indexOf('\n===')).trim().split('\n'))
})

/** Returns the affected routes and jobs with the screens that call them, the new and removed writes to tables, the broken callers, and the violated rules. */
function summaryOf(repo: string): string[] {
  const { entries, ops, impacted, patterns, nodes, edges } = analyze(repo)
  const writes = ops.filter(({ kind, target }) => target.startsWith('table:') && kind !== 'read')
  const tables = [...groupBy(writes, ({ verb, label }) => `${verb} ${label}`)].map(([what, uses]) => {
    const changes = new Set(uses.map(({ change }) => change))
    return `${changes.size > 1 ? 'changes' : changes.has('added') ? 'begins' : 'stops'} ${what}`
  })
  const screens = new Set(nodes.flatMap((node) => (node.type === 'file' && node.layer === 'ui' ? node.id : [])))
  const shown = edges.filter(({ from, to }) => screens.has(from) && to.startsWith('op:'))
  const held = patterns.filter(({ verdict }) => verdict === 'violates' || verdict === 'check')
  const broken = impacted.filter(({ impact }) => impact.kind === 'breaks')
  return [
    ...entries.map(({ key, change }) => `${change === 'added' ? 'adds' : 'reaches'} ${key}`).sort(),
    ...shown.map(({ from, to }) => `shows ${to.slice('op:'.length)} in ${from.slice('file:'.length)}`).sort(),
    ...tables.sort(),
    ...broken.map(({ file, impact }) => `breaks ${file}: ${impact.symbols.map(({ code }) => code).join(' ')}`).sort(),
    ...held.map(({ title }) => `warns ${title}`).sort(),
  ]
}
