import { constants, copyFileSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { createFileMemo } from '../files/file-memo.ts'
import { writeWhole } from '../files/whole-file.ts'
import { type LockedWrite, withLock } from './file-lock.ts'

export interface JsonFileOptions {
  /** Set on an existing file too; without it the file keeps the mode it has. */
  mode?: number
  /** Blanks for each level; all on one line when left out. */
  indent?: number
  /** How the file is written by whoever holds a lock for it. */
  write?: LockedWrite
}

interface Content {
  /** What the text says; undefined when there is no text or it doesn't parse. */
  value: unknown
  /** Whether there is a text that doesn't parse: somebody's work, perhaps, with a comma too many. */
  broken: boolean
}

const NOTHING: Content = { value: undefined, broken: false }

const memo = createFileMemo<Content>()

/**
 * The value in a JSON file; `start` when the file is missing, empty or broken, or holds another kind of value than `start`
 * (a list in place of an object, say). Callers share the value: never change it.
 */
export function readJson<T>(file: string, start: T): T {
  try {
    const { value } = readCached(file)
    return fits(value, start) ? (value as T) : start
  } catch {
    return start
  }
}

/**
 * Makes the value the file's whole content, in one step, so that nobody ever reads half of it. Makes the file's folder;
 * a text there that doesn't parse is kept beside as `<name>.broken`.
 */
export function writeJson(file: string, value: unknown, options: JsonFileOptions = {}): void {
  replace(file, value, () => readCached(file).broken, options)
}

/**
 * Reads, changes and writes a file while nobody else does so through this function, and gives the new value. `change` gets
 * a copy of its own, which it may alter and return. Nothing is written when it says the same as before.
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
    // Some of these files lie in worktrees, and a branch can bring a link to a device along whose content never ends.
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

/** Whether a value can stand where `start` stands: callers read an object's fields and loop over a list without asking. */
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

function keepBeside(file: string): void {
  const beside = `${file}.broken`
  // Removed first: the copy would otherwise go through a link that stands there, and keep the old copy's mode.
  rmSync(beside, { force: true })
  copyFileSync(file, beside, constants.COPYFILE_EXCL)
  console.warn(`[quillmap] Couldn't make sense of ${file}: starting afresh, and keeping it as ${beside}`)
}
