import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { AgentKind } from '../../../common/records/agents.ts'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { browserConnected, connectBrowser } from './connect-browser.ts'
import {
  agentsPresent,
  hooksInstalled,
  hookTarget,
  installHooks,
  previewHooks,
  repairHooks,
  uninstallHooks,
} from './connect-hooks.ts'
import { quote } from './launcher.ts'

const fileOf = (kind: AgentKind) => hookTarget(kind).file
const read = (kind: AgentKind) => readFileSync(fileOf(kind), 'utf8')

function write(kind: AgentKind, text: string): void {
  mkdirSync(dirname(fileOf(kind)), { recursive: true })
  writeFileSync(fileOf(kind), text)
}

beforeEach(() => {
  for (const kind of ['claude', 'codex', 'cursor'] as const)
    rmSync(dirname(fileOf(kind)), { recursive: true, force: true })
})

test.each(['claude', 'codex', 'cursor'] as const)('updates the hooks of %s only if their program is gone', (kind) => {
  expect(repairHooks()).toEqual([])
  installHooks(kind)
  const connected = read(kind)
  const runBy = (program: string) => connected.replaceAll(quote(process.execPath), quote(program))
  write(kind, runBy(process.argv[1]!))
  expect(repairHooks()).toEqual([])
  for (const gone of ['/gone/node', '/Old apps/node']) {
    write(kind, runBy(gone))
    expect([repairHooks(), repairHooks()]).toEqual([[fileOf(kind)], []])
    expect(read(kind)).toBe(connected)
  }
})

test('connects agents in the folders that the user has chosen for them', async () => {
  const folder = scratchFolder()
  process.env.CLAUDE_CONFIG_DIR = process.env.CODEX_HOME = folder
  onTestFinished(() => {
    delete process.env.CLAUDE_CONFIG_DIR
    delete process.env.CODEX_HOME
  })
  for (const kind of ['claude', 'codex'] as const) installHooks(kind)
  await connectBrowser('codex', 9333)
  expect(readdirSync(folder).sort()).toEqual(['config.toml', 'hooks.json', 'settings.json'])
  writeFileSync(join(folder, '.claude.json'), '{"mcpServers":{"quillmap-browser":{}}}')
  expect(browserConnected()).toMatchObject({ claude: true, codex: true })
})

const OWN = { type: 'command', command: 'lint' }

test("keeps the user's own hooks, even in a group with ours, and adds ours only once", () => {
  write(
    'claude',
    JSON.stringify({ model: 'large', hooks: { Stop: [{ matcher: '*', hooks: [OWN] }], Notification: [OWN] } }),
  )
  installHooks('claude')
  const connected = read('claude')
  installHooks('claude')
  expect(read('claude')).toBe(connected)
  expect(previewHooks('claude').lines).toEqual([])

  const settings = JSON.parse(connected)
  expect(Object.keys(settings.hooks)).toEqual([
    'Stop',
    'Notification',
    'SessionStart',
    'UserPromptSubmit',
    'PostToolUse',
    'SessionEnd',
  ])
  const [own, ours] = settings.hooks.Stop
  expect(own).toEqual({ matcher: '*', hooks: [OWN] })
  expect(ours.hooks[0]).toMatchObject({
    command: expect.stringMatching(/quillmap\.js'? hook claude 2>\/dev\/null \|\| :$/),
    timeout: 10,
  })

  // Codex trusts hooks by their position.
  const later = { hooks: [{ ...OWN, command: 'format' }] }
  settings.hooks.Stop.push(later)
  write('claude', JSON.stringify(settings))
  installHooks('claude')
  expect(JSON.parse(read('claude')).hooks.Stop).toEqual([own, ours, later])

  settings.hooks.Stop = [{ matcher: '*', hooks: [ours.hooks[0], OWN] }]
  write('claude', JSON.stringify(settings))
  uninstallHooks('claude')
  expect(JSON.parse(read('claude'))).toEqual({
    model: 'large',
    hooks: { Stop: [{ matcher: '*', hooks: [OWN] }], Notification: [OWN] },
  })
})

test.each([['{ "hooks":{},\n\t"a": [1,2] }\n'], [null]])('disconnecting restores %j exactly', (before) => {
  if (before) write('cursor', before)
  expect(previewHooks('cursor').lines).toContain('  "version": 1,')
  // The user may connect it again.
  for (let nth = 0; nth < 2; nth++) installHooks('cursor')
  expect(hooksInstalled()).toEqual({ claude: false, codex: false, cursor: true })
  uninstallHooks('cursor')
  expect(existsSync(fileOf('cursor')) ? read('cursor') : null).toBe(before)
})

test('keeps a symlink to the settings, and the mode of its target', () => {
  const behind = join(scratchFolder(), 'hooks.json')
  writeFileSync(behind, '{}')
  chmodSync(behind, 0o600)
  mkdirSync(dirname(fileOf('codex')), { recursive: true })
  symlinkSync(behind, fileOf('codex'))
  expect(installHooks('codex').after).toContain('/hooks')
  expect(readFileSync(behind, 'utf8')).toContain('hook codex')
  expect(statSync(behind).mode & 0o777).toBe(0o600)
})

test("doesn't change invalid settings, and reports them", () => {
  write('claude', '{ "a": 1, }')
  const refusal = "~/.claude/settings.json isn't valid JSON; fix it first"
  expect(() => installHooks('claude')).toThrow(refusal)
  rmSync(fileOf('claude'))
  installHooks('claude')
  const broken = `${read('claude')},`
  write('claude', broken)
  expect(() => uninstallHooks('claude')).toThrow(refusal)
  expect(read('claude')).toBe(broken)
})

test('detects an agent by its settings or its app', () => {
  const apps = scratchFolder()
  mkdirSync(join(apps, 'Cursor.app'))
  mkdirSync(join(homedir(), '.codex'), { recursive: true })
  expect(agentsPresent({ platform: 'darwin', apps })).toMatchObject({ codex: true, cursor: true })
  expect(agentsPresent({ platform: 'linux', apps }).cursor).toBe(false)
})
