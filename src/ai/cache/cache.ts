import { mkdirSync, readFileSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { writeWhole } from '../../base/files/whole-file.ts'
import { home } from '../../base/state/home.ts'
import type { CacheKey } from './cache-keys.ts'

// Don't read these files with `readJson`: its cache holds 500 files, so a single story would evict all comments.

/** Returns the stored text, or undefined if there is none or its file is damaged. */
export function cachedText<T>(repo: string, key: CacheKey<T>): T | undefined {
  try {
    return JSON.parse(readFileSync(fileOf(repo, key), 'utf8')) ?? undefined
  } catch {
    return undefined
  }
}

/** Throws if the text can't be stored. Otherwise, it would be generated and paid for again on every visit. */
export function storeText<T>(repo: string, key: CacheKey<T>, value: T): void {
  const file = fileOf(repo, key)
  mkdirSync(dirname(file), { recursive: true })
  writeWhole(file, JSON.stringify(value))
}

/** All worktrees of a repository share a folder. */
const fileOf = (repo: string, key: string) => home('stories', basename(repo), `${key}.json`)
