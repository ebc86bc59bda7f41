import { expect, test } from 'vitest'
import { HIDDEN } from '../base/secrets.ts'
import { cleanShare } from './clean-share.ts'

const secret = 'a1B2c3D4e5F6g7H8'
const step = (lines: unknown[], more: object = {}) => ({ file: 'src/a.ts', text: 'Why', hunks: [{ lines }], ...more })
const walkOf = async (steps: unknown[], more: object = {}) =>
  (await cleanShare({ title: 'Carts', steps, ...more }))?.walk
/** Returns the texts of all lines in the shared steps. */
const shown = async (...steps: unknown[]) =>
  (await walkOf(steps))?.steps.map(({ hunks }) => hunks.flatMap(({ lines }) => lines.map(([, text]) => text)))

test('shares what the page shows, without secrets and secret files', async () => {
  const payload = {
    title: ` Carts, token = "${secret}" `,
    intro: 'Hello',
    outro: '',
    at: Date.UTC(2026, 0, 1),
    agent: 'codex',
    repo: '/home/ann/shop',
    steps: [
      step([['+', 'A=1']], { file: 'api/.env' }),
      step([['+', 'new'], ['-', `API_KEY=${secret}`], [' ', 'same'], ['?', 'no'], ['+', 1], null], {
        status: 'renamed',
      }),
      { file: 'src/a.ts', status: 'copied', hunks: [{}, { oldStart: 3, newStart: 1e9, lines: [['+', '']] }, null] },
      step([], { file: 'src/empty.ts' }),
      step([['+', 'x']], { file: 'two\nlines' }),
      null,
    ],
  }
  expect(await cleanShare(payload)).toEqual({
    hidden: 1,
    walk: {
      v: 1,
      title: `Carts, token = "${HIDDEN}"`,
      intro: 'Hello',
      agent: 'codex',
      at: '2026-01-01T00:00:00.000Z',
      files: 1,
      added: 2,
      removed: 1,
      steps: [
        {
          file: 'src/a.ts',
          status: 'renamed',
          text: 'Why',
          hunks: [
            {
              oldStart: 0,
              newStart: 0,
              lines: [
                ['+', 'new'],
                ['-', `API_KEY=${HIDDEN}`],
                [' ', 'same'],
              ],
            },
          ],
        },
        { file: 'src/a.ts', text: '', hunks: [{ oldStart: 3, newStart: 0, lines: [['+', '']] }] },
      ],
    },
  })
})

test.each([
  [null],
  [[]],
  [{ title: ' ', steps: [step([['+', 'a']])] }],
  [{ title: 'Carts', steps: {} }],
  [{ title: 'Carts', steps: [step([['+', 'A=1']], { file: '.env' })] }],
])('finds nothing to share in %o', async (payload) => {
  expect(await cleanShare(payload)).toBe(null)
})

test('shortens a long step, but counts all its lines', async () => {
  const walk = await walkOf([step(Array(1000).fill(['+', 'a']))], { at: -5, agent: 'other' })
  expect(walk).toMatchObject({ added: 1000, steps: [{ cut: 200 }] })
  expect(walk?.steps[0]?.hunks[0]?.lines).toHaveLength(800)
  expect(walk).not.toHaveProperty('agent')
  expect(Date.now() - Date.parse(walk!.at)).toBeLessThan(10_000)
})

test('hides secrets before it cuts lines', async () => {
  const long = 'x'.repeat(1980)
  const [lines] = (await shown(
    step([
      ['+', `${long} ghp_${secret.repeat(3)}`],
      ['+', long.repeat(2)],
    ]),
  ))!
  expect(lines).toEqual([`${long} ${HIDDEN}`, `${long.repeat(2).slice(0, 2000)}…`])
})

test('hides a private key from its first line to its last, across the hunks of a step', async () => {
  const [begin, end] = ['BEGIN', 'END'].map((word) => `-----${word} EC PRIVATE KEY-----`)
  const other = '-----END RSA PRIVATE KEY-----'
  const key = { file: 'a.ts', hunks: [[begin, 'MHcC'], [other, end, 'after'], [begin]] }
  const hunks = key.hunks.map((lines) => ({ lines: lines.map((text) => ['+', text]) }))
  const oneLine = `${begin}${'x'.repeat(2000)}${end}`
  expect(
    await shown(
      { ...key, hunks },
      step([
        ['+', oneLine],
        ['+', 'below'],
      ]),
    ),
  ).toEqual([
    [HIDDEN, HIDDEN, HIDDEN, HIDDEN, 'after', HIDDEN],
    [HIDDEN, 'below'],
  ])
})
