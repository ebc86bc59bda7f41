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

// The work done under a lock takes milliseconds: a lock this old was left behind.
const STALE_MS = 5000
const PATIENCE_MS = 2 * STALE_MS

/** Makes this a file's whole content, in one step, and only while the lock is still held. */
export type LockedWrite = (file: string, content: string, mode?: number) => void

/**
 * Does the work while no other process does work under the same lock file, and gives its result; makes the lock's folder.
 * Another holder is waited for, standing still; a lock whose holder is gone, or that is old, is taken over. Whoever was only
 * asleep finds that out when it writes, and its work begins anew: so it must write with what it is given, and may run twice.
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

/** Whether somebody holds a lock right now, so that `withLock` would stand still. */
export function isLocked(lock: string): boolean {
  return lstatSync(lock, { throwIfNoEntry: false }) !== undefined && !isStale(lock, read(lock))
}

/** Resolves once `withLock` needn't stand still. */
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
  // A container that shares the folder has processes of its own, which can't be seen from here.
  if (host === hostname() && !isRunning(Number(pid))) return true
  const made = lstatSync(lock, { throwIfNoEntry: false })?.mtimeMs
  return made !== undefined && Date.now() - made > STALE_MS
}

/**
 * Makes a stale lock ours. Several processes may find it stale, so each first has to win the claim to this holder's lock,
 * which then takes the lock's place: at no time is it free. What its holder was about to put into place is removed after
 * that. So the holder, should it wake up, either wrote before we read, or can't write any more.
 */
function takeOver(lock: string, holder: string, own: string): boolean {
  const claim = `${lock}.${idOf(holder)}`
  if (!create(claim, own)) {
    if (isStale(claim, read(claim))) rmSync(claim, { force: true })
    return false
  }
  try {
    if (read(lock) !== holder) return false
    // A branch can bring a folder of this name along.
    if (lstatSync(lock, { throwIfNoEntry: false })?.isDirectory()) rmSync(lock, { recursive: true })
    renameSync(claim, lock)
    rmSync(draftOf(lock, holder), { force: true })
    return true
  } finally {
    rmSync(claim, { force: true })
  }
}

/** Where the holder of a lock prepares what it writes. */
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
    // On a full disk an empty lock would keep everybody waiting.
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
