import { expect, test } from 'vitest'
import { scratchRepo } from '../../test/support/scratch.ts'
import { listWorkingFiles } from './files.ts'
import { countAtBase } from './grep.ts'
import { lookForHiddenText } from './hidden-text.ts'

test('searches look into source files that attributes pass for binary, and into no others', () => {
  const source = { 'src/a.ts': 'pay()\n', 'b.ts': 'pay()\n', 'clip.mp4': 'pay()\0' }
  const found = (attributes: Record<string, string>) => {
    const repo = scratchRepo({ ...source, ...attributes })
    lookForHiddenText(repo, listWorkingFiles(repo), ['*.ts'])
    return countAtBase(repo, 'HEAD', 'pay', ['*']).files.map(({ path }) => path)
  }
  expect(found({ '.gitattributes': '*.mp4 binary\n' })).toEqual(['b.ts', 'src/a.ts'])
  expect(found({ 'src/.gitattributes': '* -diff\n' })).toEqual(['b.ts', 'clip.mp4', 'src/a.ts'])
})
