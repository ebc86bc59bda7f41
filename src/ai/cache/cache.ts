import { mkdirSync, readFileSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { writeWhole } from '../../base/files/whole-file.ts'
import { home } from '../../base/state/home.ts'
import type { CacheKey } from './cache-keys.ts'

// Not through the reader of state files: it remembers 500 of them, and one story would push out everybody's comments.

/** What a model wrote for this key; undefined when it never did, or the file is gone or damaged. */
export function cachedText<T>(repo: string, key: CacheKey<T>): T | undefined {
  try {
    return JSON.parse(readFileSync(fileOf(repo, key), 'utf8')) ?? undefined
  } catch {
    return undefined
  }
}

/** Keeps a text for the next time. Throws when it can't: it would be paid for again at every look. */
export function storeText<T>(repo: string, key: CacheKey<T>, value: T): void {
  const file = fileOf(repo, key)
  mkdirSync(dirname(file), { recursive: true })
  writeWhole(file, JSON.stringify(value))
}

/** Every worktree of a repository shares its folder. */
const fileOf = (repo: string, key: string) => home('stories', basename(repo), `${key}.json`)
