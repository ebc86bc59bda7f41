import { createHash, randomUUID } from 'node:crypto'
import { lstatSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname } from 'node:path'
import { isRunning } from './processes.ts'

// The work done under a lock takes milliseconds: a lock this old was left behind.
const STALE_MS = 5000
const PATIENCE_MS = 2 * STALE_MS

/**
 * Does the work while no other process does work under the same lock file, and gives its result; makes the lock's folder.
 * Another holder is waited for, standing still; a lock whose holder is gone, or that is old, is taken over.
 */
export function withLock<T>(lock: string, work: () => T): T {
  makeFolder(lock)
  const own = `${process.pid} ${hostname()} ${randomUUID()}`
  const deadline = Date.now() + PATIENCE_MS
  while (!create(lock, own)) {
    const holder = read(lock)
    if (isStale(lock, holder)) removeStale(lock, holder)
    else if (Date.now() > deadline) throw new Error(`Another program keeps ${lock} for too long.`)
    else sleep(2 + Math.random() * 8)
  }
  try {
    return work()
  } finally {
    if (read(lock) === own) rmSync(lock, { force: true })
  }
}

function isStale(lock: string, holder: string): boolean {
  const [pid, host] = holder.split(' ')
  // A container that shares the folder has processes of its own, which can't be seen from here.
  if (host === hostname() && !isRunning(Number(pid))) return true
  const made = lstatSync(lock, { throwIfNoEntry: false })?.mtimeMs
  return made !== undefined && Date.now() - made > STALE_MS
}

// Two processes may find the same lock stale. Were both to remove it, the slower one would remove the new lock of the
// faster one; so each first has to win the claim to remove exactly this holder's lock.
function removeStale(lock: string, holder: string): void {
  const claim = `${lock}.${createHash('sha1').update(holder).digest('hex').slice(0, 10)}`
  if (!create(claim, '')) {
    if (isStale(claim, '')) rmSync(claim, { force: true })
    return
  }
  try {
    if (read(lock) === holder) rmSync(lock, { force: true })
  } finally {
    rmSync(claim, { force: true })
  }
}

function create(file: string, text: string): boolean {
  try {
    writeFileSync(file, text, { flag: 'wx' })
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw cannotLock(file, error as Error)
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
