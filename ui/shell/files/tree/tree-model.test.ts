import { expect, test } from 'vitest'
import { buildFileTree, type FileTreeFolder, foldersAbove } from './tree-model.ts'

/** Returns the tree as text: each folder as name=path, followed by its content in parentheses. */
function shown({ dirs, files }: FileTreeFolder): string {
  const folders = [...dirs.values()].map((dir) => `${dir.name}=${dir.path}(${shown(dir)})`)
  return [...folders, ...files].join(' ')
}

test.each([
  [['src/app/ui/a.ts', 'test/b.ts'], '', 'src/app/ui=src/app/ui(src/app/ui/a.ts) test=test(test/b.ts)'],
  [['src/app/x/a.ts', 'src/app/b.ts'], 'src/app', 'x=src/app/x(src/app/x/a.ts) src/app/b.ts'],
  [['a/b/c/d/1.ts', 'a/b/c/d/2.ts', 'z.ts'], '', 'a/b/c/d=a/b/c/d(a/b/c/d/1.ts a/b/c/d/2.ts) z.ts'],
  [
    ['a/b/c/1.ts', 'a/b/2.ts', 'a/x/y/3.ts', 'top.ts'],
    '',
    'a=a(b=a/b(c=a/b/c(a/b/c/1.ts) a/b/2.ts) x/y=a/x/y(a/x/y/3.ts)) top.ts',
  ],
  [[], '', ''],
])('%j', (paths, common, tree) => {
  const built = buildFileTree(paths)
  expect([built.common, shown(built.top)]).toEqual([common, tree])
})

test('finds all parent folders, even if files share some of them', () => {
  expect([...foldersAbove(['a/b/1.ts', 'a/b/c/2.ts', 'a/d/3.ts', '4.ts'])].sort()).toEqual(['a', 'a/b', 'a/b/c', 'a/d'])
})
