import { once } from 'node:events'
import { createServer } from 'node:net'

/**
 * Reserves ports for the agents' browser of this test file. The ports are read on import, so call this first: `await
 * vi.hoisted(async () => (await import('…/browser-ports.ts')).takeBrowserPorts())`.
 */
export async function takeBrowserPorts(): Promise<number> {
  // Below the range from which the system assigns ports.
  const port = 10_000 + 2 * Math.floor(Math.random() * 10_000)
  if (!(await isFree(port)) || !(await isFree(port + 1))) return takeBrowserPorts()
  process.env.QUILLMAP_BROWSER_PORT = String(port)
  return port
}

async function isFree(port: number): Promise<boolean> {
  const server = createServer()
  try {
    await Promise.all([once(server, 'listening'), server.listen(port, '127.0.0.1')])
    return true
  } catch {
    return false
  } finally {
    server.close()
  }
}
