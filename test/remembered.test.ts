import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { once } from '../common/once.ts'
import type { Atlas } from '../common/records/atlas.ts'
import { analyze } from '../src/analysis/analyze.ts'
import { scan } from '../src/analysis/atlas/scan.ts'
import { readStatus } from '../src/git/changes/status.ts'
import { indexState } from '../src/git/files/index-listing.ts'
import { applicationText, filesOf } from './support/applications.ts'
import { commitAll, runGit, scratchRepo, scratchWorktree, writeFiles } from './support/scratch.ts'

// Tests that caches are invalidated correctly: after random changes in two worktrees, an engine with filled caches must
// return the same as a fresh one.
const ROUNDS = 8
const CHANGES_EACH = 3

/** Adds import aliases to the TypeScript application, whose own imports are all relative. */
const ALIASES = {
  'package.json': '{ "name": "shop", "imports": { "#shop": "./src/orders/index.ts" } }\n',
  'tsconfig.json': '{ "extends": "./tsconfig.base.json", "compilerOptions": { "paths": { "shop/*": ["./src/*"] } } }\n',
  'tsconfig.base.json': '{ "compilerOptions": { "paths": { "~/*": ["./src/*"] } } }\n',
  'src/report/report.service.ts': `import { OrdersService } from '@/orders'
import { StockService } from '~/stock/stock.service'
import { OrdersModule } from '#shop'

export class ReportService {
  constructor(private readonly orders: OrdersService, private readonly stock: StockService) {}

  async place(customerId: string) {
    await this.orders.place(customerId, [])
    return this.stock.place(OrdersModule.name)
  }
}
`,
}

test.each([
  ['TypeScript', 'nestjs.txt', ALIASES, 11],
  ['TypeScript with interfaces', 'express-classes.txt', {}, 11],
  ['JavaScript', 'express.txt', {}, 190_057],
  ['TypeScript with a client', 'express-client.txt', {}, 11],
  ['Python', 'fastapi.txt', {}, 11],
  ['Python with classes', 'django-rest.txt', {}, 11],
  ['Go', 'gin.txt', {}, 11],
])('returns the same with and without caches for %s', { timeout: 600_000 }, async (_, application, more, seed) => {
  const text = applicationText(application)
  const main = scratchRepo({ ...filesOf(text, '-'), ...more })
  const other = scratchWorktree(main, 'other')
  writeFiles(other, filesOf(text, '+'))

  const any = pickingFrom(seed)
  const atlases = new Map<string, Atlas>()
  const done: string[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const repo = any([main, other])
    for (let each = 0; each < CHANGES_EACH; each++) done.push(`${basename(repo)} ${changeSomething(repo, any)}`)
    vi.resetModules()
    const fresh = {
      ...(await import('../src/analysis/analyze.ts')),
      ...(await import('../src/analysis/atlas/scan.ts')),
    }
    // The engine passes the status on, while a fresh analysis reads it.
    await expect.poll(() => indexState(repo)).toBeDefined()
    const status = { readAt: Date.now(), entries: await readStatus(repo), index: indexState(repo) }
    const same = <T>(of: (engine: Pick<typeof fresh, 'analyze' | 'scan'>) => T): T => {
      const found = of({ analyze: (folder, options) => analyze(folder, { ...options, status }), scan })
      expect(JSON.stringify(found, null, 1), done.join('\n')).toBe(JSON.stringify(of(fresh), null, 1))
      return found
    }
    const head = runGit(repo, 'rev-parse', 'HEAD')
    const atlas =
      atlases.get(head) ?? same((engine) => ({ ...engine.scan(repo, { force: true }), scannedAt: '', ms: 0 }))
    atlases.set(head, atlas)
    same((engine) => ({ ...engine.analyze(repo, { atlas }), generatedAt: '' }))
  }
})

const application = (module: string) => `import express from 'express'
import { PREFIX } from '${module}'

const app = express()
app.get(PREFIX + '/orders', (req, res) => res.json([]))
`
const PREFIX = `export const PREFIX = '/api'\n`
const PATHS = '{ "compilerOptions": { "paths": { "shop/*": ["./src/*"] } } }\n'

/** An engine that analyzes each repository only once. */
const freshEngine = once(() => {
  vi.resetModules()
  return import('../src/analysis/analyze.ts')
})

test.each([
  [
    'an import alias is defined',
    { 'src/app.ts': application('shop/prefix'), 'src/prefix.ts': PREFIX, 'tsconfig.json': '{}\n' },
    { 'tsconfig.json': PATHS },
  ],
  [
    'a controller is created that a table of routes names',
    { 'config/routes.js': `module.exports.routes = {\n  'GET /orders': 'OrdersController.list',\n}\n` },
    { 'api/controllers/OrdersController.js': 'module.exports = {\n  list(req, res) {\n    res.json([])\n  },\n}\n' },
  ],
  [
    'a rule for requests is added',
    {
      'server/app.js': `const app = require('express')()\napp.get('/api/orders/latest', (req, res) => res.json([]))\n`,
      'web/orders.js': `export const latest = () => {\n  return callApi('/api/orders/latest')\n}\n`,
    },
    { '.quillmap.json': '{ "sinks": [{ "kind": "external", "match": "callApi\\\\(" }] }\n' },
  ],
])('returns the same as a fresh engine after %s', async (_, files, edit) => {
  const repo = scratchRepo({ 'README.md': '' })
  writeFiles(repo, files)
  const analyzed = (engine: typeof analyze) => ({ ...engine(repo, { atlas: null }), generatedAt: '' })
  const before = analyzed(analyze)
  writeFiles(repo, edit)
  const after = analyzed(analyze)
  expect(after.edges).not.toEqual(before.edges)
  expect(after).toEqual(analyzed((await freshEngine()).analyze))
})

type Any = <T>(choices: readonly T[]) => T

/** Returns a function that picks pseudo-randomly, with the same choices for the same seed. */
function pickingFrom(seed: number): Any {
  let state = seed
  return (choices) => {
    state = (state * 48_271) % 2_147_483_647
    return choices[state % choices.length]!
  }
}

const SETTINGS = /(?:package|tsconfig.*)\.json$|go\.mod$|__init__\.py$/

/** Makes a random change that is typical for worktrees, and returns its description. */
function changeSomething(repo: string, any: Any): string {
  const listed = runGit(repo, 'ls-files', '--cached', '--others', '--exclude-standard', '-z').split('\0')
  const paths = [...new Set(listed)].filter((path) => path && existsSync(join(repo, path)))
  const textOf = (path: string) => readFileSync(join(repo, path), 'utf8')
  const wordOf = (path: string) => any(textOf(path).match(/\w{4,}/g) ?? ['order'])
  const [path, another] = [any(paths), any(paths)]
  const lines = textOf(path).split('\n')
  const at = any([...lines.keys()])
  const write = (...changed: string[]) => writeFiles(repo, { [path]: changed.join('\n') })
  const changes = {
    'removes a line': () => write(...lines.toSpliced(at, 1)),
    'takes in a line of another': () => write(...lines.toSpliced(at, 0, any(textOf(another).split('\n')))),
    'takes in all of another': () => write(...lines, textOf(another)),
    'renames something': () => write(lines.join('\n').replaceAll(wordOf(path), wordOf(another))),
    'leads imports elsewhere': () => {
      const deciding = paths.filter((each) => SETTINGS.test(each))
      const settings = any(deciding.length > 0 ? deciding : paths)
      writeFiles(repo, { [settings]: textOf(settings).replace(wordOf(settings), wordOf(settings)) })
    },
    'is deleted': () => rmSync(join(repo, path)),
    'is copied': () => writeFiles(repo, { [join(dirname(another), `copy${extname(path)}`)]: textOf(path) }),
    moves: () => renameSync(join(repo, path), join(repo, dirname(another), basename(path))),
    'is staged with all others': () => runGit(repo, 'add', '--all'),
    'is committed with all others': () => {
      commitAll(repo)
    },
    'is taken back with all others': () => runGit(repo, 'checkout', '--quiet', 'HEAD', '--', '.'),
  }
  const change = any(Object.keys(changes) as (keyof typeof changes)[])
  changes[change]()
  return `${path} ${change}`
}

test.each([
  [
    'TypeScript',
    {
      'app.ts': `import express from 'express'
import { versioned } from './versions'

express().get(versioned('/orders'), (req, res) => res.json([]))
`,
    },
    { 'versions.ts': "export const versioned = (path: string) => '/v2' + path\n" },
  ],
  [
    'Python',
    {
      'app.py': `from fastapi import FastAPI
from versions import versioned

app = FastAPI()

@app.get(versioned('/orders'))
def orders():
    return []
`,
    },
    { 'versions.py': "def versioned(path):\n    return '/v2' + path\n" },
  ],
  [
    'Go',
    {
      'go.mod': 'module shop\n',
      'main.go': `package main

import (
	"net/http"

	"shop/versions"
)

func main() {
	http.HandleFunc(versions.Versioned("/orders"), orders)
}

func orders(w http.ResponseWriter, r *http.Request) {}
`,
    },
    { 'versions/versions.go': 'package versions\n\nfunc Versioned(path string) string {\n\treturn "/v2" + path\n}\n' },
  ],
])('finds the routes of a program in %s again if a module that it imports is created', (_, program, module) => {
  const repo = scratchRepo({ 'README.md': '# Shop\n' })
  const routes = () => analyze(repo, { atlas: null }).entries.map(({ field }) => field)
  writeFiles(repo, program)
  routes()
  writeFiles(repo, module)
  expect(routes()).toEqual(['/v2/orders'])
})
