import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:https'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import type { UpdateManifest } from '../../../desktop/updates/update-policy.ts'
import { listen } from '../listen.ts'
import { scratchFolder } from '../scratch.ts'

export interface UpdateFeed {
  /** Variables that make the app use and trust this feed. */
  env: NodeJS.ProcessEnv
  asked: string[]
  /** Publishes a release as the latest one of its channel. `held` is the version inside the archive, if it differs. */
  publish(version: string, change?: Partial<UpdateManifest>, held?: string): void
  /** Cuts off archives after this many bytes. */
  cutAt?: number
}

/** Starts an update feed with its own certificate, which serves an archive with an app. */
export async function playUpdateFeed(appName = 'Quillo.app'): Promise<UpdateFeed> {
  const folder = scratchFolder()
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')]
  const subject = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost']
  const made = ['-newkey', 'rsa:2048', '-nodes', '-keyout', key, '-out', cert, '-days', '2']
  execFileSync('openssl', ['req', '-x509', ...made, ...subject], { stdio: 'ignore' })

  let archive: Buffer = Buffer.alloc(0)
  const manifests = new Map<string, object>()
  const server = createServer(
    { key: readFileSync(key), cert: readFileSync(cert) },
    ({ url = '', headers }, response) => {
      const path = url.replace(/\?.*/, '')
      feed.asked.push(path)
      if (path === '/app.zip') {
        const from = Number(/\d+/.exec(headers.range ?? '')?.[0] ?? 0)
        response.writeHead(from ? 206 : 200, { 'content-length': archive.length - from })
        if (feed.cutAt === undefined) response.end(archive.subarray(from))
        else response.write(archive.subarray(from, feed.cutAt), () => setTimeout(() => response.destroy(), 50))
      } else if (manifests.has(path)) response.end(JSON.stringify(manifests.get(path)))
      else response.writeHead(404).end()
    },
  )
  const address = `https://localhost:${await listen(server)}`

  const feed: UpdateFeed = {
    env: { QUILLO_UPDATE_FEED: address, NODE_EXTRA_CA_CERTS: cert },
    asked: [],
    publish(version, change = {}, held = version) {
      const list = `<key>CFBundleShortVersionString</key>\n<string>${held}</string>`
      archive = zip(`${appName}/Contents/Info.plist`, Buffer.from(list.padEnd(5000)))
      const file = { sha256: createHash('sha256').update(archive).digest('hex'), size: archive.length }
      const channel = version.includes('-') ? 'beta' : 'stable'
      manifests.set(`/mac/arm64/${channel}.json`, {
        schema: 1,
        channel,
        arch: 'arm64',
        version,
        releasedAt: '2026-05-01T10:00:00Z',
        notes: 'Faster.',
        zip: { url: `${address}/app.zip`, ...file },
        dmg: { url: `${address}/app.dmg`, ...file },
        teamId: 'ABCDE12345',
        rollout: 100,
        paused: false,
        ...change,
      })
    },
  }
  return feed
}

function zip(path: string, content: Buffer): Buffer {
  const name = Buffer.from(path)
  const sizes = (start: number[]) => {
    const fields = Buffer.alloc(26)
    // Version 2.0, no flags, no compression, no time.
    fields.writeUInt16LE(20, 0)
    fields.writeUInt32LE(crc32(content), 10)
    fields.writeUInt32LE(content.length, 14)
    fields.writeUInt32LE(content.length, 18)
    fields.writeUInt16LE(name.length, 22)
    return Buffer.concat([Buffer.from(start), fields])
  }
  const entry = Buffer.concat([sizes([0x50, 0x4b, 3, 4]), name, content])
  const listed = Buffer.concat([sizes([0x50, 0x4b, 1, 2, 20, 0]), Buffer.alloc(14), name])
  const end = Buffer.alloc(22)
  end.set([0x50, 0x4b, 5, 6])
  end.writeUInt16LE(1, 8)
  end.writeUInt16LE(1, 10)
  end.writeUInt32LE(listed.length, 12)
  end.writeUInt32LE(entry.length, 16)
  return Buffer.concat([entry, listed, end])
}
