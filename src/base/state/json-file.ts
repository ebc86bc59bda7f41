import { constants, copyFileSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { createFileMemo } from '../files/file-memo.ts'
import { writeWhole } from '../files/whole-file.ts'
import { type LockedWrite, withLock } from './file-lock.ts'

export interface JsonFileOptions {
  /** Default: an existing file keeps its mode. */
  mode?: number
  /** Spaces per level. Default: everything on one line. */
  indent?: number
  /** Set by `changeJson`, which writes under a lock. */
  write?: LockedWrite
}

interface Content {
  /** Undefined if the file is missing, empty or broken. */
  value: unknown
  /** Whether the text can't be parsed. It may be the user's work with a typo. */
  broken: boolean
}

const NOTHING: Content = { value: undefined, broken: false }

const memo = createFileMemo<Content>()

/**
 * Returns `start` if the file is missing, empty, broken, or contains another kind of value, such as a list instead of
 * an object. The value is cached: never modify it.
 */
export function readJson<T>(file: string, start: T): T {
  try {
    const { value } = readCached(file)
    return fits(value, start) ? (value as T) : start
  } catch {
    return start
  }
}

/** Replaces the file atomically. An old text that can't be parsed is kept as `<file>.broken`. */
export function writeJson(file: string, value: unknown, options: JsonFileOptions = {}): void {
  replace(file, value, () => readCached(file).broken, options)
}

/**
 * Changes a file under a lock. `change` may modify the value that it gets, and may run twice (see `withLock`). An
 * unchanged value isn't written.
 */
export function changeJson<T>(file: string, start: T, change: (value: T) => T, options: JsonFileOptions = {}): T {
  return withLock(`${file}.lock`, (write) => {
    const { value, broken } = readNow(file)
    const usable = fits(value, start)
    const before = usable ? (value as T) : structuredClone(start)
    const textBefore = JSON.stringify(before)
    const after = change(before)
    const otherKind = value !== undefined && !usable
    if (JSON.stringify(after) !== textBefore) replace(file, after, () => broken || otherKind, { ...options, write })
    return after
  })
}

const readCached = (file: string): Content => memo(file, () => readNow(file)) ?? NOTHING

function readNow(file: string): Content {
  let text: string
  try {
    // A branch may replace the file with a link to a device that never ends.
    if (!statSync(file).isFile()) return NOTHING
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return NOTHING
    throw new Error(`Couldn't read ${file}: ${(error as Error).message}`, { cause: error })
  }
  try {
    return { value: JSON.parse(text), broken: false }
  } catch {
    return { value: undefined, broken: text.trim() !== '' }
  }
}

/** Whether callers can use the value like `start` without checking it. */
function fits(value: unknown, start: unknown): boolean {
  if (value === undefined) return false
  if (typeof start !== 'object' || start === null) return true
  return typeof value === 'object' && value !== null && Array.isArray(value) === Array.isArray(start)
}

function replace(file: string, value: unknown, keepOld: () => boolean, options: JsonFileOptions): void {
  const { mode, indent, write = writeWhole } = options
  try {
    mkdirSync(dirname(file), { recursive: true })
    if (keepOld()) keepBeside(file)
    write(file, JSON.stringify(value, null, indent), mode)
  } catch (error) {
    throw new Error(`Couldn't write ${file}: ${(error as Error).message}`, { cause: error })
  }
}

/** Keeps a damaged file as `<file>.broken`. */
export function keepBeside(file: string): void {
  const beside = `${file}.broken`
  // Delete an older copy instead of overwriting it: it may be a symbolic link.
  rmSync(beside, { force: true })
  copyFileSync(file, beside, constants.COPYFILE_EXCL)
  console.warn(`[quillmap] Couldn't make sense of ${file}, so it is kept as ${beside}`)
}
