import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { home } from '../../../src/base/state/home.ts'

/** Returns whether no other app uses this state folder. If there is one, sends it our arguments. */
export async function lockInstance(args: string[], onSecond: (args: string[]) => void): Promise<boolean> {
  // The path of a socket is limited to about a hundred bytes.
  const socket = join(tmpdir(), `quillmap-${createHash('sha256').update(home()).digest('hex').slice(0, 24)}.sock`)
  if (await handOver(socket, args)) return false
  rmSync(socket, { force: true })
  await new Promise<void>((resolve, reject) => {
    const server = createServer((second) => {
      let text = ''
      second.on('data', (chunk) => {
        text += chunk
      })
      second.on('end', () => onSecond(JSON.parse(text)))
      second.on('error', () => {})
    })
    server.on('error', reject)
    server.listen(socket, resolve)
    server.unref()
  })
  return true
}

function handOver(socket: string, args: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const first = connect(socket, () => first.end(JSON.stringify(args)))
    first.on('close', (failed) => resolve(!failed))
    first.on('error', () => {})
    first.resume()
  })
}
