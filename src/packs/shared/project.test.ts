import { expect, test } from 'vitest'
import { IGNORE, isBuildScript, isProse, isTranslation, project, VENDORED } from './project.ts'

test.each([
  ['src/orders/orders.test.ts', 'test'],
  ['app/routes/orders.latest.ts', undefined],
  ['orders/test_views.py', 'test'],
  ['orders/e2e_test_cart.py', 'test'],
  ['orders/tests.py', 'test'],
  ['cypress/e2e/login.cy.ts', 'test'],
  ['src/orders/orders.e2e.ts', 'test'],
  ['prisma/seed/orders.ts', 'test'],
  ['src/controllers/seed/orders.ts', undefined],
  ['src/test-utils/server.ts', 'test'],
  ['src/orders/place.servertest.ts', 'test'],
  ['models/testdata/order.html', 'test'],
  ['packages/shop-smoke-test/orders.ts', 'test'],
  ['store/migrationstests/fixtures/orders.sql', 'test'],
  ['packages/shop-tests/src/server.ts', 'test'],
  ['src/contests/place.ts', undefined],
  ['src/ab-tests/place.ts', undefined],
  ['src/schema.ts', 'schema'],
  ['tinybird/endpoints/visits.pipe', 'data'],
  ['db/0001_init.sql', 'migration'],
  ['db/knex_migrations/0001_orders.js', 'migration'],
  ['packages/db/drizzle/meta/0001_snapshot.json', 'migration'],
  ['pages/api/orders/[id].ts', 'entry'],
  ['app/api/orders/image/route.tsx', 'entry'],
  ['src/routes/spec/v4/+server.ts', 'entry'],
  ['src/routes/spec/+page.svelte', 'ui'],
  ['src/routes/settings/configuration/+page.ts', 'ui'],
  ['app/tests/[id]/page.tsx', 'ui'],
  ['test/shop/src/routes/+page.svelte', 'test'],
  ['src/orders/OrderHandler.tsx', 'ui'],
  ['libs/ui/src/lib/button.component.stories.ts', 'ui'],
  ['htdocs/js/orders.js', 'ui'],
  ['config/app.yaml', 'config'],
  ['config/webpack.base.js', 'config'],
  ['.env.local', 'config'],
  ['backend/.gitignore', 'config'],
  ['docker/web.Dockerfile', 'config'],
  ['src/local.py.template', 'config'],
  ['apps/web/vercel.json', 'config'],
  ['src/lib/rates.json', undefined],
  ['bin/shop', undefined],
  ['.vscode/settings.json', 'config'],
  ['README.md', undefined],
])('%s is %s', (path, layer) => {
  expect(project.layers?.find(({ match }) => match.test(path))?.layer).toBe(layer)
})

test('distinguishes prose from the inputs of a build, and ignores images and generated files', () => {
  const paths = ['NOTES.TXT', 'docs/a.mdx', 'requirements-dev.txt', 'a/Constraints.txt', 'CMakeLists.txt', 'a.ts']
  expect(paths.filter(isProse)).toEqual(['NOTES.TXT', 'docs/a.mdx'])
  const files = ['web/dist/a.js', 'a.svg', 'poetry.lock', 'static/app.min.js', 'src/distance.ts', 'src/min.js']
  expect(files.filter((path) => !IGNORE.test(path))).toEqual(['src/distance.ts', 'src/min.js'])
  const modules = ['shop/build/api.py', 'build/lib/shop/api.py', 'build/lib.linux-x86_64-3.12/shop.py']
  expect(modules.filter((path) => !IGNORE.test(path))).toEqual(['shop/build/api.py'])
})

test('recognizes code in folders with the names of build output', () => {
  const ignored = (path: string, text = 'run()\n') => IGNORE.test(path) && !isBuildScript(path, () => text)
  const code = ['src/build/deploy.ts', 'build/release.js', 'coverage/report.py', 'src/dist/publish.ts']
  expect(code.filter((path) => ignored(path))).toEqual([])
  const output = ['build/index.d.ts', 'dist/index.js', 'build/app.min.js', 'build/a.css', 'build/node_modules/a.js']
  expect(output.filter((path) => !ignored(path))).toEqual([])
  const texts = ['// @generated\n', 'var __toESM = 1\n', `${'a;'.repeat(1000)}\n`, 'a()\n//# sourceMappingURL=a.js.map']
  expect(texts.filter((text) => !ignored('build/a.js', text))).toEqual([])
})

test('recognizes translations by the code of their language', () => {
  const texts = ['locales/pt-br/errors/user.ts', 'src/lang/de.js', 'locale/fr.ts']
  expect([...texts, 'locale/ui/button.ts', 'src/i18n/setup.ts'].filter(isTranslation)).toEqual(texts)
})

test.each([
  ['vendor/github.com/pkg/errors/errors.go', true],
  ['server/vendor/golang.org/x/net/html/parse.go', true],
  ['shop/static/js/vendor/select2.js', true],
  ['public/jquery.min.js', true],
  ['src/vendor/vendor.service.ts', false],
])('%s is third-party code: %s', (path, isVendored) => {
  expect(VENDORED.test(path)).toBe(isVendored)
})
