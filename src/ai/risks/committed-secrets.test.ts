import { expect, test } from 'vitest'
import type { FileKind } from '../../../common/records/story.ts'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { secretRisks } from './committed-secrets.ts'

const LIVE = `stripe('sk_live_${'a1B2c3D4e5F6g7H8'}')`
const TEST = `stripe('sk_test_${'a1B2c3D4e5F6g7H8'}')`
const TOKEN = 'API_TOKEN=q8Zr2Lk9Xw4Vn7Tb'

const review = (path: string, diff: string, kind: FileKind = 'code', isNew = false) =>
  secretRisks({
    order: [path],
    hunks: new Map([[path, [hunk(1, 1, ' first'), hunk(5, 5, diff)]]]),
    kinds: new Map([[path, kind]]),
    added: new Set(isNew ? [path] : []),
  })

test.each([
  ['src/pay.ts', `+a\n+${LIVE}`, 'must', 'A key is written in the code', 6],
  ['src/pay.ts', `+${TEST}\n+${LIVE}`, 'must', 'A key is written in the code', 6],
  ['src/pay.ts', `+${TEST}`, 'check', 'Possible secret in the code', 5],
  ['src/pay.ts', `+const password = 'q8Zr2Lk9Xw4Vn7Tb'`, 'check', 'Possible secret in the code', 5],
  ['test/pay.ts', `+${LIVE}`, 'check', 'A key is written in the code', 5],
  ['.env', `+DEBUG=1\n+${TOKEN}`, 'must', 'Credentials committed', 6],
  ['fixtures/.env', `+${TOKEN}`, 'check', 'Credentials committed', 5],
] as const)('reports a secret that is added to %s: %s', async (path, diff, tier, headline, line) => {
  const name = path.slice(path.lastIndexOf('/') + 1)
  expect(await review(path, diff)).toEqual([
    {
      tier,
      kind: 'security',
      headline,
      text: expect.stringContaining(`\`${name}\``),
      cite: [{ file: path, line }],
      file: path,
      hunks: [1],
      key: expect.stringMatching(/^[\da-f]{16}$/),
      by: 'quillo',
    },
  ])
})

test('reports a new credentials file, even if no secret is found in it', async () => {
  const found = await review('.env', '+API_TOKEN=your_token\n+DEBUG=1', 'code', true)
  expect(found).toMatchObject([{ tier: 'check', headline: 'Secrets file committed', cite: [{ line: 6 }] }])
})

test.each([
  ['a placeholder', 'src/pay.ts', "+stripe('sk_live_xxxxxxxxxxxxxxxxxxxx')"],
  ['a line that was only moved', 'src/pay.ts', `-  ${LIVE}\n ok\n+${LIVE}`],
  ['a key for tests in a test', 'src/pay.test.ts', `+${TEST}`],
  ['other lines of a credentials file', '.env', '+DEBUG=1'],
  ['a new file of placeholders', '.env', '+TOKEN=example', 'code', true],
  ['a deleted file', 'src/pay.ts', `+${LIVE}`, 'deleted'],
] as const)('ignores %s', async (_, path, diff, kind?: FileKind, isNew?: boolean) => {
  expect(await review(path, diff, kind, isNew)).toEqual([])
})
