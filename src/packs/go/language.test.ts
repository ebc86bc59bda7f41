import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import type { FileList } from '../contract.ts'
import { sqlc } from './data/sqlc.ts'
import { goReader } from './language.ts'

scratchHome()

const CALLER = 'package api\nimport "example.com/shop/orders"\nfunc Show() { orders.Place(); orders.Cancel() }\n'

function links(repo: string, files: FileList, gone?: Map<string, Set<string>>) {
  goReader.prepare?.(repo)
  return goReader.links?.('api/api.go', CALLER, files, gone)
}

test('notices changed files between two analyses, and reads another worktree', () => {
  const files = ['go.mod', 'api/api.go', 'orders/a.go', 'orders/b.go']
  const texts = {
    'go.mod': 'module example.com/shop\n',
    'api/api.go': CALLER,
    'orders/a.go': 'package orders\nfunc Place() {}\n',
    'orders/b.go': 'package orders\nfunc Other() {}\n',
  }
  const repo = scratchRepo(texts)
  expect(links(repo, new Set(files))).toEqual(['orders/a.go'])
  expect(links(repo, new Set(files), new Map([['orders/gone.go', new Set(['Cancel'])]]))).toEqual([
    'orders/a.go',
    'orders/gone.go',
  ])

  writeFileSync(join(repo, 'orders/b.go'), 'package orders\nfunc Cancel() {}\n')
  expect(links(repo, new Set(files))).toEqual(['orders/a.go', 'orders/b.go'])
  const other = scratchRepo(texts)
  renameSync(join(other, 'orders/a.go'), join(other, 'orders/c.go'))
  expect(links(other, new Set([...files, 'orders/c.go']))).toEqual(['orders/c.go'])
})

test('reads nothing outside the worktree through a link', () => {
  const outside = scratchFolder()
  writeFiles(outside, { 'a.go': 'package orders\nfunc Place() {}\n' })
  const repo = scratchRepo({ 'go.mod': 'module example.com/shop\n' })
  mkdirSync(join(repo, 'orders'))
  symlinkSync(join(outside, 'a.go'), join(repo, 'orders/a.go'))
  expect(links(repo, new Set(['go.mod', 'orders/a.go']))).toEqual([])
})

test('reads the sqlc queries of a repository, whatever its files are called', () => {
  const ships = (line: string) => sqlc.ops?.some(({ re }) => re.exec(line))
  const query = (name: string) => `-- name: ${name} :exec\nDELETE FROM orders;\n`
  goReader.prepare?.(scratchRepo({ 'db/Käufe.sql': query('Ship'), 'db/migrations/1.sql': query('Migrate') }))
  expect(ships('q.Ship(ctx)')).toBe(true)
  expect(ships('q.Migrate(ctx)')).toBe(false)
  goReader.prepare?.(scratchFolder())
  expect(ships('q.Ship(ctx)')).toBe(false)
})
