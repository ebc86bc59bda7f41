import { readdirSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, scratchHome, writeFiles } from '../../test/support/scratch.ts'
import { diagnosticsReport, redact, saveDiagnostics } from './diagnostics.ts'

const NOW = new Date('2025-03-09T14:05:59Z')
const TOKEN = 'Zm9vYmFyYmF6cXV4Zm9vYmFyYmF6cXV4Zm9vYmFy'

/** Returns the sections of a report by title. */
function sections(report: string): Record<string, string | undefined> {
  const parts = report.split(/^===== (.+) =====\n/m).slice(1)
  return Object.fromEntries(parts.flatMap((part, i) => (i % 2 ? [] : [[part, parts[i + 1]?.trim()]])))
}

test.each([
  [`Authorization: Bearer ${TOKEN}`, 'Authorization: Bearer [key]'],
  [`{"access_token":"${TOKEN}","port":4317}`, '{"access_token":"[key]","port":4317}'],
  ['using sk-ant-0123456789ab, github_pat_0123456789ab', 'using [key], [key]'],
  ['sk-short, task-0123456789abcdef, token 12', 'sk-short, task-0123456789abcdef, token 12'],
  ['{"apiKey" : "a\\"b c", "model": "m"}', '{"apiKey":"[key]", "model": "m"}'],
  ['authorization: Basic YWRhOnNlY3JldHNlY3JldA==', 'authorization: Basic [hidden secret]'],
  ['at postgres://shop:Zx81kd93@db/shop', 'at postgres://shop:[hidden secret]@db/shop'],
  ['"apiKey":"cut off here\nnext line', '"apiKey":"[key]"\nnext line'],
])('masks keys in %s', (text, masked) => {
  expect(redact(text, '/home/ann')).toBe(masked)
  expect(redact(masked, '/home/ann')).toBe(masked)
})

test.each([
  ['/home/ann', 'at /home/ann/code and "\\/home\\/ann\\/code"', 'at ~/code and "~\\/code"'],
  ['/home/ann/', 'at /home/ann/code', 'at ~/code'],
  ['/home/Ann Lee', 'at file:///home/Ann%20Lee/a.js', 'at file://~/a.js'],
  ['/', 'at /srv/code', 'at /srv/code'],
  ['', 'at /srv/code', 'at /srv/code'],
])('masks the home folder %s', (homeFolder, text, masked) => {
  expect(redact(text, homeFolder)).toBe(masked)
})

test('reports facts, the ends of the logs and recent crashes', () => {
  const homeFolder = scratchHome()
  const lines = (count: number) => Array.from({ length: count }, (_, i) => `line ${i + 1}`).join('\n')
  writeFiles(homeFolder, {
    '.quillmap/desktop.log': lines(401),
    '.quillmap/hook.log': '\n',
    'Library/Logs/DiagnosticReports/Quillmap-old.ips': 'old',
    'Library/Logs/DiagnosticReports/Quillmap-1.ips': 'one',
    'Library/Logs/DiagnosticReports/quillmap-2.ips': 'two',
    'Library/Logs/DiagnosticReports/quillmap-3.ips': `${homeFolder}\n${lines(60)}`,
    'Library/Logs/DiagnosticReports/quillmap-4.ips': 'four\n',
    'Library/Logs/DiagnosticReports/Other.ips': 'other',
  })
  const daysAgo = { 'Quillmap-old': 8, 'Quillmap-1': 6, 'quillmap-2': 5, 'quillmap-3': 1, 'quillmap-4': 2, Other: 1 }
  for (const [name, days] of Object.entries(daysAgo)) {
    const changed = NOW.getTime() / 1000 - days * 24 * 60 * 60
    utimesSync(join(homeFolder, `Library/Logs/DiagnosticReports/${name}.ips`), changed, changed)
  }

  const report = diagnosticsReport({ app: 'Quillo 1.2.3', platform: 'replaced' }, NOW, homeFolder)
  expect(report).toMatch(/^Quillo diagnostics\. .+ are removed\.\n\n===== About =====\n/)
  const found = sections(report)
  expect(found.About).toMatch(
    /^generated: 2025-03-09T14:05:59\.000Z\nplatform: replaced\nmemory: \d+ GB free of \d+ GB\napp: Quillo 1\.2\.3$/,
  )
  expect(found).toMatchObject({
    'App events (crashes, freezes, page errors)': lines(401).slice('line 1\n'.length),
    'Engine log': '(no log yet)',
    'Agent hooks': '(empty)',
    'Updates (checks, downloads, installs)': '(no log yet)',
    'macOS crash reports': `--- quillmap-3.ips\n~\n${lines(59)}\n\n--- quillmap-4.ips\nfour\n\n--- quillmap-2.ips\ntwo`,
  })
})

test('omits a line whose start is missing', () => {
  const homeFolder = scratchHome()
  const rest = `\n${'x'.repeat(1_999_000)}\nlast`
  // Only the last 2,000,000 bytes are read. They start inside the token.
  const token = 'abcdefghij'.repeat(200)
  writeFiles(homeFolder, {
    '.quillmap/server.log': `early\nAuthorization: Bearer ${token}${rest}`,
    '.quillmap/desktop.log': 'y'.repeat(2_000_001),
  })
  const found = sections(diagnosticsReport({}, NOW, homeFolder))
  expect(found['Engine log'] === rest.trim()).toBe(true)
  expect(found['App events (crashes, freezes, page errors)']).toBe('(the last line is too long to show)')
})

test('saves one report per minute, and creates the folder', () => {
  scratchHome()
  const folder = join(scratchFolder(), 'new/folder')
  saveDiagnostics(folder, { app: 'first' }, NOW)
  const file = saveDiagnostics(folder, { app: 'second' }, NOW)
  saveDiagnostics(folder, {}, new Date('2025-03-09T14:06:00Z'))
  expect(file).toBe(join(folder, 'Quillo-diagnostics-2025-03-09-14-05.txt'))
  expect(readFileSync(file, 'utf8')).toContain('app: second\n')
  expect(readdirSync(folder)).toHaveLength(2)
  expect(() => saveDiagnostics(join(file, 'inside'), {}, NOW)).toThrow()
})
