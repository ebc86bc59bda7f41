import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import { hunk } from '../../../test/support/page/sample-change.ts'
import type { DiffPart } from './records.ts'
import { barButtons, diffParts, firstChange, placeComments, type Shown, withLines } from './rows.ts'

const source = Array.from({ length: 100 }, (_, at) => `line ${at + 1}`).concat('')
const shown: Shown = { expandable: true, source, opened: new Set(), deletedWhole: false }
const hunks = [hunk(3, 3, ' line 3\n-old\n+line 4'), hunk(50, 50, ' line 50\n+line 51')]
const modified = { status: 'modified', removed: 1, hunks } as const

/** Describes each part: headers by their hunk, bars by their key, lines by the first and the last number. */
const told = (parts: DiffPart[]) =>
  parts.map((part) => {
    if (part.kind === 'header') return `@${part.hunk}`
    return part.kind === 'bar' ? part.key : `${part.lines[0]!.newNo}-${part.lines.at(-1)!.newNo}`
  })

test('hides the lines between hunks, and joins opened ones with the hunks', () => {
  expect(told(diffParts(modified, 'js', shown))).toEqual(['x:1', '@0', '3-4', 'x:5', '@1', '50-51', 'x:52'])
  const opened = new Set([1, 2, 10, 11, ...Array.from({ length: 49 }, (_, at) => at + 52)])
  const parts = diffParts(modified, 'js', { ...shown, opened })
  expect(told(parts)).toEqual(['1-2', '3-4', 'x:5', '10-11', 'x:12', '@1', '50-51', '52-100'])
  // Adjacent lines have no header between them, even if other lines above are hidden.
  const near = diffParts(modified, 'js', { ...shown, opened: new Set([48, 49]) })
  expect(told(near).slice(3, 6)).toEqual(['x:5', '48-49', '50-51'])
  // The file's length is unknown until it is loaded.
  expect(told(diffParts(modified, 'js', { ...shown, source: undefined })).at(-1)).toBe('x:52')
  expect(told(diffParts(modified, 'js', { ...shown, expandable: false }))).toEqual(['@0', '3-4', '@1', '50-51'])
})

test('omits the header of a new file, and shortens a deleted one', () => {
  const still = { ...shown, expandable: false }
  const added = { status: 'added', removed: 0 } as const
  expect(told(diffParts({ ...added, hunks: [hunk(0, 1, '+a')] }, 'js', still))).toEqual(['1-1'])
  expect(told(diffParts({ ...added, hunks }, 'js', still))).toHaveLength(4)
  const gone = (count: number) => {
    const text = Array.from({ length: count }, () => '-x').join('\n')
    return { status: 'deleted' as const, removed: count, hunks: [hunk(1, 0, text)] }
  }
  expect(diffParts(gone(20), 'js', still).map((part) => part.kind)).toEqual(['header', 'lines'])
  expect(diffParts(gone(21), 'js', still).at(-1)).toMatchObject({ buttons: [{ label: 'Show all 21 deleted lines' }] })
  expect(diffParts(gone(21), 'js', { ...still, deletedWhole: true })).toHaveLength(2)
})

test.each([
  [5, 5, ['Show 1 hidden line 5-5']],
  [5, 44, ['Show 40 hidden lines 5-44']],
  [5, 45, ['↓ Next 20 5-24', '↑ Previous 20 26-45', 'Show all 41 5-45']],
  [1, 1000, ['↑ Previous 20 981-1000', 'Show all 1000 1-1000']],
  [2, 1002, ['↓ Next 20 2-21', '↑ Previous 20 983-1002', 'Show 1,000 more 2-1001']],
  [9, Number.POSITIVE_INFINITY, ['↓ Next 20 9-28', 'Show 1,000 more 9-1008']],
])('offers buttons for the hidden lines %i to %i', (first, last, labels) => {
  expect(barButtons(first, last).map(({ label, lines }) => `${label} ${lines?.join('-')}`)).toEqual(labels)
})

test('starts the cursor at the first change', () => {
  expect(firstChange(hunks)).toBe('o:4')
  expect(firstChange([hunk(1, 1, ' a\n+b')])).toBe('l:2')
})

test('adds lines with cards to the hunks since the last view', () => {
  const since = [hunk(4, 4, '+line 4')]
  const parts = diffParts({ ...modified, hunks: withLines(since, new Set([4, 50, undefined]), hunks) }, 'js', {
    ...shown,
    expandable: false,
  })
  expect(told(parts)).toEqual(['@0', '4-4', '@1', '50-50'])
})

test('places a comment at the nearest line with its code, and marks it as outdated if there is none', () => {
  const comment = (line?: number, code?: string, status: Comment['status'] = 'open') =>
    ({ target: { file: 'a.ts', line, code }, status }) as Comment
  const [here, moved] = [comment(4, 'line 4'), comment(30, 'line 51')]
  const [changed, settled] = [comment(4, 'line four'), comment(4, 'line four', 'resolved')]
  const [hidden, elsewhere, whole] = [comment(20, 'line 20'), comment(4, 'line 60'), comment()]
  const parts = diffParts(modified, 'js', shown)
  const placed = placeComments([here, moved, changed, settled, hidden, elsewhere, whole], parts, source)
  expect(placed).toEqual({
    under: new Map([
      [4, [here]],
      [51, [comment(51, 'line 51')]],
    ]),
    outdated: [changed],
    loose: [settled, hidden, elsewhere, whole],
  })
})
