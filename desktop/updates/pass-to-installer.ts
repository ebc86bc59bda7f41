import { randomBytes } from 'node:crypto'
import { createReadStream, statSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Shell } from '../shell/shell.ts'
import { UpdateFileError } from './update-download.ts'
import { squirrelFeed, type UpdateManifest } from './update-policy.ts'

const MAX_WAIT_MS = 10 * 60_000

/** Passes a verified archive to the system's installer, which downloads it from a temporary local server. */
export async function passToInstaller({ installer }: Shell, archive: string, manifest: UpdateManifest): Promise<void> {
  const prefix = randomBytes(16).toString('hex')
  const server = serveRelease(prefix, archive, manifest)
  try {
    const address = await listen(server)
    await new Promise<void>((resolve, reject) => {
      const late = setTimeout(() => reject(new Error('the installer took too long')), MAX_WAIT_MS)
      const leave = installer.on({
        downloaded: () => settle(resolve),
        none: () => settle(() => reject(new Error('the installer saw no update'))),
        error: (message) => settle(() => reject(new UpdateFileError(`macOS refused the update: ${message}`, false))),
      })
      function settle(run: () => void): void {
        clearTimeout(late)
        leave()
        run()
      }
      installer.feed(`${address}/${prefix}/feed.json`)
      installer.check()
    })
  } finally {
    server.close()
    server.closeAllConnections()
  }
}

function serveRelease(prefix: string, archive: string, { version, notes, releasedAt }: UpdateManifest): Server {
  return createServer(({ url, headers }, response) => {
    if (url === `/${prefix}/feed.json`) {
      const feed = squirrelFeed(version, `http://${headers.host}/${prefix}/update.zip`, notes, releasedAt)
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(feed))
    } else if (url === `/${prefix}/update.zip`) {
      response.writeHead(200, { 'content-type': 'application/zip', 'content-length': statSync(archive).size })
      createReadStream(archive).pipe(response)
    } else response.writeHead(404).end()
  })
}

function listen(server: Server): Promise<string> {
  return new Promise((resolve, reject) => {
    server.on('error', reject)
    server.listen(0, '127.0.0.1', () => resolve(`http://127.0.0.1:${(server.address() as AddressInfo).port}`))
  })
}
