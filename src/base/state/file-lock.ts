import { createHash, randomUUID } from 'node:crypto'
import {
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { hostname } from 'node:os'
import { dirname } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { writeWhole } from '../files/whole-file.ts'
import { isRunning } from '../programs/processes.ts'

// Work under a lock takes milliseconds, so older locks are abandoned.
const STALE_MS = 5000
const PATIENCE_MS = 2 * STALE_MS

/** Replaces a file atomically. Throws if the lock has been lost. */
export type LockedWrite = (file: string, content: string, mode?: number) => void

/**
 * Blocks the thread until the lock is free. A process that is suspended may lose its lock: `write` then throws, and
 * `work` runs again. So `work` may run twice, and must only write with `write`.
 */
export function withLock<T>(lock: string, work: (write: LockedWrite) => T): T {
  for (;;) {
    const own = acquire(lock)
    const isHeld = () => read(lock) === own
    const place = {
      draft: draftOf(lock, own),
      beforeMove: () => {
        if (!isHeld()) throw new Error(`Another program took ${lock} over.`)
      },
    }
    try {
      return work((file, content, mode) => writeWhole(file, content, mode, place))
    } catch (error) {
      if (isHeld() || !existsSync(dirname(lock))) throw error
    } finally {
      if (isHeld()) rmSync(lock, { force: true })
    }
  }
}

export function isLocked(lock: string): boolean {
  return lstatSync(lock, { throwIfNoEntry: false }) !== undefined && !isStale(lock, read(lock))
}

/** Resolves after `PATIENCE_MS` at the latest. */
export async function whenUnlocked(lock: string): Promise<void> {
  const deadline = Date.now() + PATIENCE_MS
  while (isLocked(lock) && Date.now() < deadline) await delay(10)
}

function acquire(lock: string): string {
  makeFolder(lock)
  const own = `${process.pid} ${hostname()} ${randomUUID()}`
  const deadline = Date.now() + PATIENCE_MS
  while (!create(lock, own)) {
    const holder = read(lock)
    if (isStale(lock, holder)) {
      if (takeOver(lock, holder, own)) break
    } else if (Date.now() > deadline) throw new Error(`Another program keeps ${lock} for too long.`)
    else sleep(2 + Math.random() * 8)
  }
  return own
}

function isStale(lock: string, holder: string): boolean {
  const [pid, host] = holder.split(' ')
  // Process ids of another host, such as a container, mean nothing here.
  if (host === hostname() && !isRunning(Number(pid))) return true
  const made = lstatSync(lock, { throwIfNoEntry: false })?.mtimeMs
  return made !== undefined && Date.now() - made > STALE_MS
}

/**
 * Replaces a stale lock without freeing it in between. Only the process that creates the claim file may do so. Deleting
 * the old holder's draft prevents a late write.
 */
function takeOver(lock: string, holder: string, own: string): boolean {
  const claim = `${lock}.${idOf(holder)}`
  if (!create(claim, own)) {
    if (isStale(claim, read(claim))) rmSync(claim, { force: true })
    return false
  }
  try {
    if (read(lock) !== holder) return false
    // A branch may contain a folder with the lock's name.
    if (lstatSync(lock, { throwIfNoEntry: false })?.isDirectory()) rmSync(lock, { recursive: true })
    renameSync(claim, lock)
    rmSync(draftOf(lock, holder), { force: true })
    return true
  } finally {
    rmSync(claim, { force: true })
  }
}

/** Returns the path of the file in which a lock's holder prepares its write. */
const draftOf = (lock: string, holder: string) => `${lock}.${idOf(holder)}.tmp`

const idOf = (holder: string) => createHash('sha1').update(holder).digest('hex').slice(0, 10)

function create(file: string, text: string): boolean {
  let open: number
  try {
    open = openSync(file, 'wx')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw cannotLock(file, error as Error)
  }
  try {
    writeFileSync(open, text)
    return true
  } catch (error) {
    // On a full disk, an empty lock would remain and block everyone.
    rmSync(file, { force: true })
    throw cannotLock(file, error as Error)
  } finally {
    closeSync(open)
  }
}

function makeFolder(lock: string): void {
  try {
    mkdirSync(dirname(lock), { recursive: true })
  } catch (error) {
    throw cannotLock(lock, error as Error)
  }
}

function cannotLock(file: string, error: Error): Error {
  return new Error(`Couldn't make the lock file ${file}: ${error.message}`, { cause: error })
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

function sleep(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
