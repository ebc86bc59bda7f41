import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { listen } from '../../test/support/listen.ts'
import { scratchFolder } from '../../test/support/scratch.ts'
import { downloadVerified } from './update-download.ts'

const BYTES = Buffer.from('0123456789'.repeat(10))
const sha256 = createHash('sha256').update(BYTES).digest('hex')

/** Serves the file with the faults that `how` describes, and records the requested ranges. */
async function serveFile(how: { status?: number; length?: number; extra?: string; cut?: boolean } = {}) {
  const ranges: (string | undefined)[] = []
  const server = createServer(({ headers }, response) => {
    ranges.push(headers.range)
    const from = how.status === 200 ? 0 : Number(/\d+/.exec(headers.range ?? '')?.[0] ?? 0)
    const body = BYTES.subarray(from, how.length)
    response.writeHead(how.status ?? (from ? 206 : 200), how.cut ? { 'content-length': 1000 } : {})
    response.write(body)
    if (how.cut) setTimeout(() => response.destroy(), 50)
    else response.end(how.extra)
  })
  const url = `http://127.0.0.1:${await listen(server)}/`
  return { ranges, file: { url, sha256, size: BYTES.length } }
}

test("resumes a download, and doesn't repeat a complete one", async () => {
  const path = join(scratchFolder(), 'new/app.zip')
  const cut = await serveFile({ length: 40, cut: true })
  await expect(downloadVerified(cut.file, path, { fetch })).rejects.toMatchObject({
    message: expect.stringMatching(/^download interrupted at 40%: /),
    retry: true,
  })
  expect(statSync(`${path}.part`).size).toBe(40)

  const whole = await serveFile()
  const seen: number[] = []
  await downloadVerified(whole.file, path, { fetch, onProgress: (fraction) => seen.push(fraction) })
  await downloadVerified(whole.file, path, { fetch })
  expect(whole.ranges).toEqual(['bytes=40-'])
  expect(seen.at(-1)).toBe(1)
  expect(readFileSync(path)).toEqual(BYTES)
})

test.each([
  ['ends early', { length: 90 }, 'download ended early (90 of 100 bytes)', true, 90],
  ['sends too much', { extra: 'more' }, 'download is larger than the manifest says', false, undefined],
  ['sends the whole file when asked for its rest', { status: 200 }, undefined, undefined, undefined],
  ['refuses the rest', { status: 416 }, 'the server refused to resume; starting over next time', true, undefined],
  ['is in trouble', { status: 503 }, 'download failed: HTTP 503', true, 10],
  ['has no such file', { status: 404 }, 'download failed: HTTP 404', false, 10],
])('handles a server that %s', async (_, how, message, retry, left) => {
  const path = join(scratchFolder(), 'app.zip')
  writeFileSync(`${path}.part`, BYTES.subarray(0, 10))
  const { file } = await serveFile(how)
  const download = downloadVerified(file, path, { fetch })
  if (message) await expect(download).rejects.toMatchObject({ message, retry })
  else await download
  expect(existsSync(path)).toBe(!message)
  expect(existsSync(`${path}.part`) ? statSync(`${path}.part`).size : undefined).toBe(left)
})

test.skipIf(process.platform !== 'linux')('removes the partial file if the disk is full', async () => {
  const path = join(scratchFolder(), 'app.zip')
  symlinkSync('/dev/full', `${path}.part`)
  const { file } = await serveFile()
  const message = 'the disk has no room for its 1 MB'
  await expect(downloadVerified(file, path, { fetch })).rejects.toMatchObject({ message, retry: true })
  expect(readdirSync(dirname(path))).toEqual([])
})

test('rejects a file with the wrong content', async () => {
  const path = join(scratchFolder(), 'app.zip')
  writeFileSync(`${path}.part`, 'x'.repeat(50))
  const { file } = await serveFile()
  await expect(downloadVerified(file, path, { fetch })).rejects.toThrow(/^SHA-256 mismatch \(got .{12}…, expected /)
  expect([existsSync(path), existsSync(`${path}.part`)]).toEqual([false, false])
})
