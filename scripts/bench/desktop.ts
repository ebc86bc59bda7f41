import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { downloadVerified } from '../../desktop/updates/update-download.ts'
import { PKG_ROOT } from '../../src/base/state/home.ts'
import type { BenchInput } from './input/input.ts'
import { startEngine } from './input/own-process.ts'
import type { Row } from './input/row.ts'

let state: Promise<string> | undefined

/** Returns the state folder of a running engine. */
function running({ folder }: BenchInput): Promise<string> {
  state ??= (async () => {
    const home = join(folder, 'desktop')
    const engine = startEngine(home, [])
    while (!(await engine.ask('/api/sessions').catch(() => undefined))?.ok) {
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    return home
  })()
  return state
}

export const appStart: Row = {
  name: 'start of the desktop app with an engine running',
  against: 'an empty Node.js start and the login shell',
  async measure(input) {
    const home = await running(input)
    const facts = join(home, 'facts.json')
    writeFileSync(facts, '{"window":"none"}')
    const start = performance.now()
    const app = spawn(process.execPath, [join(PKG_ROOT, 'desktop/dist/stand-in.js')], {
      env: { ...process.env, QUILLMAP_HOME: home, QUILLO_STANDIN: facts },
      stdio: ['pipe', 'pipe', 'ignore'],
    })
    const ended = once(app, 'exit')
    let took = 0
    createInterface({ input: app.stdout }).on('line', (line) => {
      if (!line.includes('"call":"window"')) return
      took = performance.now() - start
      app.stdin.end()
    })
    await ended
    return took
  },
  async unavoidable() {
    spawnSync(process.execPath, ['-e', ''])
    spawnSync(process.env.SHELL || '/bin/sh', ['-lc', 'echo $PATH'])
  },
}

const SIZE = 300_000_000
const CHUNK = Buffer.alloc(1_000_000, 'quillo')

/** The address and the hash of a release's archive on a local server. */
let release: Promise<{ url: string; sha256: string }> | undefined
function serveRelease() {
  release ??= (async () => {
    const hash = createHash('sha256')
    for (let sent = 0; sent < SIZE; sent += CHUNK.length) hash.update(CHUNK)
    const server = createServer(async (_, response) => {
      response.writeHead(200, { 'content-length': SIZE })
      for (let sent = 0; sent < SIZE; sent += CHUNK.length) {
        if (!response.write(CHUNK)) await once(response, 'drain')
      }
      response.end()
    })
    await once(server.listen(0, '127.0.0.1'), 'listening')
    server.unref()
    return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, sha256: hash.digest('hex') }
  })()
  return release
}

export const updateDownload: Row = {
  name: 'a verified download of 300 MB',
  against: 'fetching and hashing it in one stream',
  async measure({ folder }) {
    const file = join(folder, 'update.zip')
    const served = await serveRelease()
    const start = performance.now()
    await downloadVerified({ ...served, size: SIZE }, file, { fetch })
    const took = performance.now() - start
    rmSync(file)
    return took
  },
  async unavoidable() {
    const { url } = await serveRelease()
    const hash = createHash('sha256')
    const start = performance.now()
    for await (const chunk of (await fetch(url)).body!) hash.update(chunk)
    hash.digest()
    return performance.now() - start
  },
}
