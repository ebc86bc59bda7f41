import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createReadStream, createWriteStream, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { finished } from 'node:stream/promises'
import type { UpdateFile } from './update-policy.ts'

export class UpdateFileError extends Error {
  /** Whether a later attempt may succeed. False if the file itself is wrong. */
  readonly retry: boolean

  constructor(message: string, retry: boolean) {
    super(message)
    this.name = 'UpdateFileError'
    this.retry = retry
  }
}

export interface DownloadOptions {
  fetch: typeof fetch
  signal?: AbortSignal
  /** Called with the downloaded fraction, from 0 to 1. */
  onProgress?(fraction: number): void
}

const TOO_LARGE = 'download is larger than the manifest says'

export async function sha256Of(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(file)) hash.update(chunk)
  return hash.digest('hex')
}

/** Downloads a file, and resumes an earlier attempt. Only a file of the right size and hash is moved to `path`. */
export async function downloadVerified(wanted: UpdateFile, path: string, options: DownloadOptions): Promise<string> {
  mkdirSync(dirname(path), { recursive: true })
  if (sizeOf(path) === wanted.size && (await sha256Of(path)) === wanted.sha256) return path
  rmSync(path, { force: true })
  const part = `${path}.part`
  if (sizeOf(part) > wanted.size) rmSync(part)
  if (sizeOf(part) < wanted.size) await fetchRest(wanted, part, options)

  const size = sizeOf(part)
  if (size < wanted.size) throw new UpdateFileError(`download ended early (${size} of ${wanted.size} bytes)`, true)
  const hash = await sha256Of(part)
  if (hash !== wanted.sha256) {
    rmSync(part)
    const [got, expected] = [hash, wanted.sha256].map((one) => one.slice(0, 12))
    throw new UpdateFileError(`SHA-256 mismatch (got ${got}…, expected ${expected}…)`, false)
  }
  renameSync(part, path)
  return path
}

async function fetchRest({ url, size }: UpdateFile, part: string, options: DownloadOptions): Promise<void> {
  const { fetch, signal, onProgress } = options
  let there = sizeOf(part)
  const answer = await fetch(url, { headers: there > 0 ? { range: `bytes=${there}-` } : {}, signal })
  if (answer.status === 416) {
    rmSync(part, { force: true })
    throw new UpdateFileError('the server refused to resume; starting over next time', true)
  }
  if (!answer.ok || !answer.body) {
    throw new UpdateFileError(`download failed: HTTP ${answer.status}`, answer.status >= 500 || answer.status === 429)
  }
  // The server sends the whole file, whatever range was requested.
  if (answer.status !== 206) there = 0

  const file = createWriteStream(part, { flags: there > 0 ? 'a' : 'w' })
  // Listen for errors from the start, since a full disk may also be reported between two writes.
  const written = finished(file)
  written.catch(() => {})
  try {
    for await (const chunk of answer.body) {
      if (there + chunk.length > size) throw new UpdateFileError(TOO_LARGE, false)
      there += chunk.length
      if (!file.write(chunk)) await Promise.race([once(file, 'drain'), written])
      onProgress?.(there / size)
    }
    file.end()
    await written
  } catch (error) {
    file.end()
    await written.catch(() => {})
    const isFull = (error as NodeJS.ErrnoException).code === 'ENOSPC'
    if (isFull || error instanceof UpdateFileError) rmSync(part, { force: true })
    if (isFull) throw new UpdateFileError(`the disk has no room for its ${Math.ceil(size / 1e6)} MB`, true)
    if (error instanceof UpdateFileError) throw error
    const percent = Math.round((there / size) * 100)
    throw new UpdateFileError(`download interrupted at ${percent}%: ${(error as Error).message}`, true)
  }
}

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0
}
