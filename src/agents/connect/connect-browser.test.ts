import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { playAgents } from '../../../test/support/agents/agents.ts'
import {
  browserConnected,
  connectBrowser,
  disconnectBrowser,
  leadToBrowser,
  previewBrowser,
} from './connect-browser.ts'

const CONFIG = join(homedir(), '.codex/config.toml')
const TABLE = previewBrowser('codex', 9333).lines.join('\n')

function write(text: string): void {
  mkdirSync(dirname(CONFIG), { recursive: true })
  writeFileSync(CONFIG, text)
}

test('adds the browser to the tables of Codex, and removes nothing else with it', async () => {
  const before = 'model = "large"  # mine\n\n[mcp_servers.docs]\ncommand = "docs"\n\n\n'
  write(before)
  await connectBrowser('codex', 9333)
  expect(readFileSync(CONFIG, 'utf8')).toBe(`${before.trimEnd()}\n\n${TABLE}\n`)
  expect(browserConnected().codex).toBe(true)
  await disconnectBrowser('codex')
  expect(readFileSync(CONFIG, 'utf8')).toBe(before)

  await connectBrowser('codex', 9333)
  // Codex adds this when the user always allows a tool.
  const allowed = '[mcp_servers.quillmap-browser.tools.browser_click]\napproval_mode = "approve"\n'
  write(`${readFileSync(CONFIG, 'utf8')}\n${allowed}\n[later]\na = 1\n`)
  await connectBrowser('codex', 9444)
  expect(readFileSync(CONFIG, 'utf8').match(/quillmap-browser/g)).toHaveLength(2)
  await disconnectBrowser('codex')
  expect(readFileSync(CONFIG, 'utf8')).toBe(`${before.trimEnd()}\n\n[later]\na = 1\n`)
})

test("deletes Cursor's file again if it didn't exist before", async () => {
  const { file } = await connectBrowser('cursor', 9333)
  expect(JSON.parse(readFileSync(file, 'utf8')).mcpServers['quillmap-browser'].command).toBe('npx')
  await leadToBrowser(9335)
  expect(readFileSync(file, 'utf8')).toContain('127.0.0.1:9335"')
  await disconnectBrowser('cursor')
  expect(existsSync(file)).toBe(false)
})

test("adds the browser with Claude Code's own command, and passes on its error", async () => {
  const path = process.env.PATH
  process.env.PATH = ''
  await expect(connectBrowser('claude', 9333)).rejects.toThrow("claude isn't on the PATH Quillo runs with.")
  process.env.PATH = path
  const agents = playAgents()
  await connectBrowser('claude', 9333)
  expect(agents.calls().map(({ args }) => args.slice(0, 2).join(' '))).toEqual(['mcp remove', 'mcp add'])
  expect(`claude ${agents.calls()[1]?.args.join(' ')}`).toBe(previewBrowser('claude', 9333).lines[0])
  agents.plays('claude mcp add', [{ print: 'No room' }, { exit: 1 }])
  await expect(connectBrowser('claude', 9333)).rejects.toThrow('claude mcp add failed')
})
