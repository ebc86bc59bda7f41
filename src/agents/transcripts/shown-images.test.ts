import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { shownImages } from './shown-images.ts'

const says = (text: string, at = '2030-01-01T00:00:01.000Z') =>
  JSON.stringify({ timestamp: at, type: 'assistant', message: { content: [{ type: 'text', text }] } })

test('finds images in links and by path, with the text around them', () => {
  const folder = scratchFolder()
  writeFiles(folder, { 'a.png': '', 'b.MP4': '' })
  writeFiles(homedir(), { 'shot.png': '', 'Desktop/private.png': '' })
  const text = `**Done.** The page now:

![after](<${folder}/a.png>) · [](file://${folder}/b.MP4)
- \`${folder}/a.png\`

See ~/shot.png and ~/Desktop/private.png or b.MP4`
  const lines = [says(text), says('Nothing at /a.png'), says(text, '2030-01-01')]
  expect(shownImages(lines, '2030-01-01T00:00:00.000Z')).toEqual([
    {
      text: 'Done. The page now:\n\nSee  and  or b.MP4',
      paths: [`${folder}/a.png::after`, `${folder}/b.MP4`, join(homedir(), 'shot.png')],
      at: '2030-01-01T00:00:01.000Z',
    },
  ])
})
