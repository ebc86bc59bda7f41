import { existsSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'
import { withLock } from './file-lock.ts'
import { changeJson, type JsonFileOptions, keepBeside, readJson, writeJson } from './json-file.ts'

/** A JSON file with something that the user would miss, such as the list of projects. */
export interface StateFile<T> {
  /** Returns the start value if the file is missing. The value is cached: never modify it. */
  read(): T
  /** See `changeJson`. */
  change(change: (value: T) => T): T
}

/** Files that have been copied by this process. */
const copied = new Set<string>()

/**
 * Keeps a copy next to the file. If the file is emptied or damaged, it is restored from there. `isSound` may compare a
 * value with the copy, to notice missing parts.
 */
export function stateFile<T>(
  file: string,
  start: T,
  isSound: (value: unknown, readCopy: () => unknown) => unknown,
  options: JsonFileOptions = {},
): StateFile<T> {
  const copy = `${file}.copy`

  const soundIn = (path: string): T | undefined => {
    const value = readJson<unknown>(path, undefined)
    return value !== undefined && isSound(value, () => readJson<unknown>(copy, undefined)) ? (value as T) : undefined
  }

  const keepCopy = () => {
    copied.add(file)
    attempt(() => changeJson(copy, start, () => soundIn(file) ?? start, options))
  }

  const restore = () =>
    withLock(`${file}.lock`, (write) => {
      // Another process may have restored it.
      if (soundIn(file) !== undefined) return
      const last = soundIn(copy)
      // `writeJson` does so itself if the text isn't JSON.
      if (readJson<unknown>(file, undefined) !== undefined) keepBeside(file)
      writeJson(file, last ?? start, { ...options, write })
      console.warn(`[quillmap] ${file} was damaged. ${last ? 'Its last copy replaces it' : 'There is no copy of it'}.`)
    })

  const read = () => {
    const value = soundIn(file)
    if (value === undefined) {
      if (!existsSync(file)) return start
      attempt(restore)
      return soundIn(file) ?? soundIn(copy) ?? start
    }
    if (!copied.has(file)) keepCopy()
    return value
  }

  return {
    read,
    change(change) {
      read()
      const after = changeJson(file, start, change, options)
      keepCopy()
      return after
    },
  }
}
