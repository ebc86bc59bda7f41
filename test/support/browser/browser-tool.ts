import { spawn } from 'node:child_process'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { onTestFinished } from 'vitest'

const require = createRequire(import.meta.url)

interface ToolAnswer {
  content: { type: string; text?: string; data?: string }[]
}

/** Calls a function of the browser tool. Returns its texts and images, with timestamps removed. */
export type BrowserTool = (name: string, given?: object) => Promise<string[]>

/** Starts the browser tool that agents use, in an agent's folder and connected to the browser at this port. */
export async function startBrowserTool(folder: string, port: number): Promise<BrowserTool> {
  const program = join(dirname(require.resolve('@playwright/mcp/package.json')), 'cli.js')
  const args = [program, '--cdp-endpoint', `http://127.0.0.1:${port}`]
  const tool = spawn(process.execPath, args, { cwd: folder, stdio: ['pipe', 'pipe', 'inherit'] })
  onTestFinished(() => void tool.kill())
  const waiting = new Map<number, (result: ToolAnswer) => void>()
  createInterface(tool.stdout).on('line', (line) => {
    const { id, result } = JSON.parse(line) as { id: number; result: ToolAnswer }
    waiting.get(id)?.(result)
  })
  const tell = (message: object) => tool.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  const ask = (method: string, params: object) =>
    new Promise<ToolAnswer>((resolve) => {
      const id = waiting.size
      waiting.set(id, resolve)
      tell({ id, method, params })
    })
  const clientInfo = { name: 'test', version: '1' }
  await ask('initialize', { protocolVersion: '2025-03-26', capabilities: {}, clientInfo })
  tell({ method: 'notifications/initialized' })
  return async (name, given = {}) => {
    const { content } = await ask('tools/call', { name: `browser_${name}`, arguments: given })
    return content.map(({ text, data }) => text?.replaceAll(/\d{4}-[\dTZ-]+/g, '') ?? data ?? '')
  }
}
