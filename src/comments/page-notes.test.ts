import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pageLabel } from '../../common/page-info.ts'
import type { PageInfo } from '../../common/records/page-notes.ts'
import { scratchFolder } from '../../test/support/scratch.ts'
import { commentFile, loadComments } from './comment-file.ts'
import { addNote, loadNotes, removeNote, sendNotes, updateNote } from './page-notes.ts'

const page: PageInfo = {
  kind: 'element',
  url: 'http://localhost:3000/',
  viewport: { w: 800, h: 600 },
  component: 'Button',
  file: 'a.tsx',
  line: 3,
  anchor: { node: 0, dx: 0, dy: 0, w: 0, h: 0 },
  box: { x: 0, y: 0, w: 0, h: 0 },
}

test('collects notes, and sends them together as comments', () => {
  const worktree = scratchFolder()
  const crop = Buffer.alloc(40)
  crop.writeUInt32BE(7, 16)
  const first = addNote(worktree, { text: ' Too big ', page, crop })
  const second = addNote(worktree, { text: 'Typo', page: { ...page, kind: 'area', file: undefined, line: undefined } })
  const third = addNote(worktree, { text: 'c', page })
  updateNote(worktree, second.id, ' A typo ')
  removeNote(worktree, third.id)
  removeNote(worktree, 'gone')
  expect(() => updateNote(worktree, 'gone', 'a')).toThrow('no note gone')
  expect(() => updateNote(worktree, second.id, ' ')).toThrow('empty note')
  expect(() => addNote(worktree, { text: ' ', page })).toThrow('empty note')
  expect(loadNotes(worktree)).toMatchObject([
    { text: 'Too big', image: { name: 'note.png', w: 7 } },
    { text: 'A typo' },
  ])
  expect(existsSync(commentFile(worktree))).toBe(false)

  const sent = sendNotes(worktree, 'claude:1')
  expect(loadComments(worktree)).toEqual(sent)
  expect(sent).toMatchObject([
    { text: 'Too big', target: { label: '<Button>', file: 'a.tsx', line: 3 }, to: 'claude:1', images: [first.image] },
    { text: 'A typo', target: { label: 'Area around <Button>' }, status: 'open' },
  ])
  const [one, two] = sent.map(({ source, createdAt }) => ({
    ...(source?.kind === 'page' ? source : undefined),
    createdAt,
  }))
  expect([one?.batch, one?.createdAt]).toEqual([two?.batch, two?.createdAt])
  expect(readFileSync(one!.shot!)).toEqual(crop)
  expect(readFileSync(join(worktree, '.quillmap/notes.json'), 'utf8')).toBe('[]')
  expect(sendNotes(worktree)).toEqual([])
})

test.each<[string, Partial<PageInfo>]>([
  ['<Button>', {}],
  ['<p>', { component: undefined, tag: 'p' }],
  ['Area around the page', { kind: 'area', component: undefined }],
  [`“${'x'.repeat(60)}”`, { kind: 'text', quote: 'x'.repeat(70) }],
])('labels a place on the page as %s', (label, more) => {
  expect(pageLabel({ ...page, ...more })).toBe(label)
})
