import { expect, test } from 'vitest'
import { scratchHome, scratchRepo } from '../../../test/support/scratch.ts'
import { anchors, suggestProfile } from './suggest-profile.ts'

scratchHome()

const lines = (times: number, line: string) => `${line}\n`.repeat(times)

test('suggests rules for the conventions of a codebase, with a reason for each one', () => {
  const names = ['order', 'user', 'item', 'cart', 'mail']
  const repo = scratchRepo({
    'src/container.ts': [
      ...names.map((name) => `import { ${name.toUpperCase()}Service } from './core/${name}'`),
      'export interface Services {',
      ...names.map((name) => `  ${name}?: ${name.toUpperCase()}Service`),
      '}',
    ].join('\n'),
    ...Object.fromEntries(
      names.map((name) => [`src/core/${name}.ts`, `export class ${name.toUpperCase()}Service {}\n`]),
    ),
    ...Object.fromEntries(['a', 'b', 'c'].map((name) => [`src/web/${name}.ts`, "router.get('/x', y)\n"])),
    ...Object.fromEntries(['a', 'b', 'c'].map((name) => [`src/routes/${name}.ts`, "router.get('/x', y)\n"])),
    'src/use.ts':
      lines(5, 'services.order.place(); services.user.find()') +
      lines(10, 'orderWriter.insertOne(x); userWriter(tx).update(x)') +
      lines(6, 'itemWriter.deleteMany(x); itemWriter.getAll()') +
      lines(40, 'cacheStore.get(x); cacheStore.save(y)'),
    'dist/out.js': lines(500, 'aTable.get(x); bTable.get(x); cTable.get(x)'),
  })
  expect(suggestProfile(repo)).toEqual({
    profile: {
      services: { registry: 'src/container.ts', call: 'services\\.(\\w+)\\.(\\w+)\\(' },
      sinks: [
        {
          kind: 'write',
          match: '\\b(\\w+)Writer(?:\\([^)]*\\))?\\.((?:insert|create|update|delete|upsert|save|remove)\\w*)\\(',
          target: 'table:$1',
          verb: 'auto',
        },
      ],
      layers: [
        { layer: 'entry', match: '^src/web/' },
        { layer: 'service', match: '^src/core/' },
      ],
    },
    reasons: [
      'src/container.ts lists 5 services, called 10× as services.<name>.<method>(…)',
      '3 …Writer classes are how tables are reached (26 writes)',
      'src/web/ holds GraphQL resolvers and route handlers',
      'src/core/ holds the services the registry wires up',
    ],
  })
  expect(suggestProfile(scratchRepo({ 'a.ts': 'orderWriter.insertOne(x)\n' }))).toBeNull()
})

test('only suggests folders that contain little else', () => {
  const files = (folder: string, count: number) => Array.from({ length: count }, (_, n) => `${folder}/${n}.ts`)
  const all = [...files('src/a', 12), ...files('src/b', 2), ...files('src/c', 86)]
  expect(anchors([...files('src/a', 10), ...files('src/b', 2)], all)).toEqual(['src/a'])
})
