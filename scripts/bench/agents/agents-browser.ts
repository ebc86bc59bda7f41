import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer as createSite } from 'node:http'
import { type AddressInfo, connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { createProxy } from '../../../src/browser/proxy/proxy.ts'
import { findChromium } from '../../setup.mjs'
import { medianOf, served } from '../engine/served.ts'
import { freePort } from '../input/free-port.ts'
import type { Row } from '../input/row.ts'

const MB = 2 ** 20
const SENT = 200 * MB
const TABS = 30

/** Simulates a browser and an agent that reads everything, in a worker, because this thread is measured. */
const ENDS = `
  const { connect, createServer } = require('node:net')
  const { parentPort } = require('node:worker_threads')
  const frame = (length) => {
    const head = Buffer.alloc(length < 65536 ? 4 : 10)
    head[0] = 0x81
    head[1] = length < 65536 ? 126 : 127
    if (length < 65536) head.writeUInt16BE(length, 2)
    else head.writeBigUInt64BE(BigInt(length), 2)
    const text = '{"method":"Network.dataReceived","params":{"data":"'
    return Buffer.concat([head, Buffer.from(text + 'x'.repeat(length - text.length - 3) + '"}}')])
  }
  const messages = Buffer.concat([...Array(99).fill(frame(2048)), frame(${2 * MB})])
  const browser = createServer(async (agent) => {
    agent.on('error', () => {})
    agent.write('HTTP/1.1 101 Switching Protocols\\r\\n\\r\\n')
    for (let sent = 0; sent < ${SENT}; sent += messages.length) {
      if (!agent.write(messages)) await new Promise((go) => agent.once('drain', go))
    }
    agent.end()
  })
  browser.listen(0, '127.0.0.1', () => parentPort.postMessage(browser.address().port))
  parentPort.on('message', (port) => {
    const agent = connect(port, '127.0.0.1')
    agent.write('GET / HTTP/1.1\\r\\nHost: localhost\\r\\nConnection: Upgrade\\r\\nUpgrade: websocket\\r\\n\\r\\n')
    agent.on('data', () => {})
    agent.on('end', () => parentPort.postMessage('read'))
  })`

interface Ends {
  worker: Worker
  browserPort: number
}

let ends: Promise<Ends> | undefined

const endsOf = () => (ends ??= startEnds())

async function startEnds(): Promise<Ends> {
  const worker = new Worker(ENDS, { eval: true })
  worker.unref()
  const [browserPort] = (await once(worker, 'message')) as [number]
  return { worker, browserPort }
}

/** Makes the agent read everything through this port, and returns the time in milliseconds. */
async function readThrough(worker: Worker, port: number): Promise<number> {
  const start = performance.now()
  worker.postMessage(port)
  await once(worker, 'message')
  return performance.now() - start
}

async function throughTunnel(): Promise<number> {
  const { worker, browserPort } = await endsOf()
  const port = await freePort()
  const proxy = createProxy({
    ports: { port, browserPort },
    workDir: (folder) => folder,
    wakeBrowser: async () => {},
    followOwners: () => () => {},
    touchTab() {},
    noteAgent() {},
    tabOwner: () => undefined,
    setTabOwner() {},
    isSameWork: () => false,
  })
  await proxy.startProxy()
  const took = await readThrough(worker, port)
  proxy.closeProxy()
  return took
}

export const browserTunnel: Row = {
  name: '200 MB of messages from the browser to an agent',
  measure: throughTunnel,
  against: 'through a bare relay',
  async unavoidable() {
    const { worker, browserPort } = await endsOf()
    const relay = createServer((agent) => void agent.pipe(connect(browserPort, '127.0.0.1')).pipe(agent))
    await once(relay.listen(0, '127.0.0.1'), 'listening')
    const took = await readThrough(worker, (relay.address() as AddressInfo).port)
    relay.close()
    return took
  },
}

/** Returns the additional peak memory of this process during the transfer, in megabytes. */
export async function tunnelMemory(): Promise<number> {
  await endsOf()
  const before = process.memoryUsage.rss()
  let most = before
  const looking = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss())
  }, 5)
  await throughTunnel()
  clearInterval(looking)
  return Math.round((most - before) / MB)
}

let browser: Promise<string> | undefined

const browserAt = (port: number) => (browser ??= startBrowser(port))

/** Starts a browser with 30 tabs, and returns its address. */
async function startBrowser(port: number): Promise<string> {
  const url = `http://127.0.0.1:${port}`
  const profile = mkdtempSync(join(tmpdir(), 'quillmap-bench-browser-'))
  const args = ['--headless', '--no-sandbox', `--remote-debugging-port=${port}`, `--user-data-dir=${profile}`]
  const chromium = spawn((await findChromium()) ?? '', args, { stdio: 'ignore', detached: true })
  chromium.unref()
  process.once('exit', () => {
    // Kill the whole process group, because the browser's helpers also write to the profile.
    if (chromium.pid) process.kill(-chromium.pid, 'SIGKILL')
    rmSync(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  })
  while (!(await fetch(`${url}/json/version`).catch(() => undefined))) await wait(50)
  const site = createSite((_, response) => void response.end('<title>Shop</title>'))
  await once(site.listen(0, '127.0.0.1'), 'listening')
  site.unref()
  const page = `http://localhost:${(site.address() as AddressInfo).port}`
  for (let n = 1; n < TABS; n++) await fetch(`${url}/json/new?${page}/${n}`, { method: 'PUT' })
  return url
}

export const tabsOfChange: Row = {
  name: 'which of 30 tabs belong to one of 41 changes',
  async measure(input) {
    const { ask, browserPort, long } = await served(input)
    await browserAt(browserPort)
    return medianOf(100, () => ask(`/api/browser?s=${long.id}`))
  },
  against: "the browser's own list",
  async unavoidable(input) {
    const url = await browserAt((await served(input)).browserPort)
    return medianOf(100, async () => (await fetch(`${url}/json/list`)).arrayBuffer())
  },
}
