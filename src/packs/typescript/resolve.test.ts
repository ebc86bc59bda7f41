import { expect, test } from 'vitest'
import { createInheritedAliases } from './inherited-aliases.ts'
import { createResolver, exportTarget } from './resolve.ts'

const TSCONFIG = `{
  // Where the app's own modules are.
  "compilerOptions": { "baseUrl": ".", "paths": { "@/*": ["./src/*"], "@/api/*": ["./server/*"], }, },
}`

const REPOSITORY: Record<string, string> = {
  'package.json': JSON.stringify({
    name: 'shop',
    imports: { '#db/*': './src/db/*.js', '#env': { node: './src/env.ts' } },
  }),
  'tsconfig.json': TSCONFIG,
  'index.ts': '',
  'server/orders.ts': '',
  'src/app/y.ts': '',
  'src/components/Button.tsx': '',
  'src/db/client.ts': '',
  'src/env.ts': '',
  'src/lib.ts': '',
  'src/lib/index.ts': '',
  'src/x.ts': '',
  'packages/lib/package.json': JSON.stringify({ name: '@shop/lib', main: './dist/main.js' }),
  'packages/lib/src/main.ts': '',
  'packages/ui/package.json': JSON.stringify({ name: '@shop/ui', exports: { './*': { import: './dist/*.js' } } }),
  'packages/ui/src/button.ts': '',
  'packages/ui/src/index.ts': '',
  'packages/web/package.json': '{ "name": "constructor" }',
  'packages/web/src/a.ts': '',
  'packages/core/package.json': '{ "name": "core", "imports": { "#src/*": "./build/*" } }',
  'packages/core/src/a.ts': '',
  'packages/broken/package.json': '{ "name": ',
  'packages/broken/tsconfig.json': '{ "compilerOptions": { "paths": { "@/*": ["./*"] } ',
  'packages/broken/x.ts': '',
}

test.each([
  ['src/y.ts', './x.js', 'src/x.ts'],
  ['src/y.ts', './components/Button.js', 'src/components/Button.tsx'],
  ['src/app/y.ts', '../lib/', 'src/lib/index.ts'],
  ['src/y.ts', '..', 'index.ts'],
  ['src/y.ts', './styles.css', undefined],
  ['src/pages/a.tsx', '@/components/Button', 'src/components/Button.tsx'],
  ['src/pages/a.tsx', '@/api/orders', 'server/orders.ts'],
  ['src/pages/a.tsx', '#db/client', 'src/db/client.ts'],
  // A "#" import is searched up to the root, an alias only in the nearest configuration.
  ['packages/web/src/a.ts', '#env', 'src/env.ts'],
  ['packages/web/src/a.ts', '@/x', undefined],
  ['packages/broken/a.ts', '@/x', undefined],
  // Paths of built files lead to their sources.
  ['packages/core/src/b.ts', '#src/a.js', 'packages/core/src/a.ts'],
  ['packages/web/src/a.ts', '@shop/ui/button', 'packages/ui/src/button.ts'],
  ['packages/web/src/a.ts', '@shop/ui', 'packages/ui/src/index.ts'],
  ['packages/web/src/a.ts', '@shop/lib', 'packages/lib/src/main.ts'],
  ['packages/web/src/a.ts', 'lodash', undefined],
  ['packages/web/src/a.ts', 'toString', undefined],
])('from %s, resolves %s to %s', (path, specifier, file) => {
  const resolve = createResolver(new Set(Object.keys(REPOSITORY)), (name) => REPOSITORY[name] ?? '')
  expect(resolve(path, specifier)).toBe(file)
})

test.each([
  ['./index.js', '.', './index.js'],
  ['./index.js', './a', undefined],
  [{ types: './a.d.ts', default: './a.js', source: './a.ts' }, '.', './a.ts'],
  [{ './a': null, './*': './src/*.ts' }, './a', undefined],
  [{ './*': './src/*.ts', './icons/*.svg': { node: ['./svg/*.js'] } }, './icons/cart.svg', './svg/cart.js'],
  [{ './*': './src/*.ts' }, './$&', './src/$&.ts'],
])('finds in the exports %j for %s: %s', (exports, key, target) => expect(exportTarget(exports, key)).toBe(target))

test.each([
  ['apps/api/src/a.ts', '@shop/orders/place', 'libs/orders/place.ts'],
  ['apps/api/src/a.ts', 'lib/mail', 'apps/api/src/lib/mail.ts'],
  ['apps/web/a.ts', '$lib/client', 'apps/web/src/lib/client.ts'],
  ['apps/web/a.ts', '@shop/orders/place', undefined],
])('from %s, resolves %s to %s by an inherited alias', (path, specifier, file) => {
  const repository: Record<string, string> = {
    'tsconfig.base.json': '{ "compilerOptions": { "paths": { "@shop/*": ["./none/*", "./libs/*"] } } }',
    'apps/api/tsconfig.json': '{ "extends": "../../tsconfig.base", "references": [{ "path": "./tsconfig.app.json" }] }',
    'apps/api/tsconfig.app.json': '{ "extends": "./tsconfig.json", "compilerOptions": { "baseUrl": "src" } }',
    'apps/api/src/lib/mail.ts': '',
    'apps/web/package.json': '{}',
    'apps/web/src/lib/client.ts': '',
    'libs/orders/place.ts': '',
  }
  const resolve = createInheritedAliases(new Set(Object.keys(repository)), (name) => repository[name] ?? '')
  expect(resolve(path, specifier)).toBe(file)
})
