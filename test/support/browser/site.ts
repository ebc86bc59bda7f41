import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { onTestFinished } from 'vitest'

/** Starts a development server as a separate process in this folder, and returns its URL. It ends with the test. */
export async function startSite(folder: string, page = '<title>Shop</title>', host = '::1'): Promise<string> {
  const script = `
    const page = ${JSON.stringify(page)}
    const server = require('node:http').createServer((_, response) => response.setHeader('content-type', 'text/html').end(page))
    server.listen(0, '${host}', () => console.log(server.address().port))`
  const site = spawn(process.execPath, ['-e', script], { cwd: folder, stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void site.kill())
  const [port] = await once(site.stdout, 'data')
  return `http://localhost:${Number(port)}/`
}
