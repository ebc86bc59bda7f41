import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { BrowserServer } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { buildIfStale } from '../../scripts/build.mjs'
import { serveChromium } from '../../scripts/chromium.ts'

/** Builds the program once for all tests, and shares one Chromium, which starts when it is first needed. */
export async function setup(project: TestProject): Promise<() => Promise<void>> {
  await buildIfStale()
  let chromium: Promise<BrowserServer> | undefined
  const server = createServer(async (_, response) => {
    chromium ??= serveChromium()
    try {
      response.end((await chromium).wsEndpoint())
    } catch (error) {
      response.writeHead(500).end(String(error))
    }
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  project.provide('chromium', `http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  return async () => {
    server.close()
    await (await chromium?.catch(() => undefined))?.close()
  }
}
