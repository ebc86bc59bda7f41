import { oncePer } from '../../../common/once.ts'
import { LruCache } from '../../base/lru-cache.ts'
import type { Run } from './run.ts'

const WORD = /[\w$]+/g

/** By character code: whether `WORD` matches the character. */
const isInWord = Array.from({ length: 128 }, (_, code) => /[\w$]/.test(String.fromCharCode(code)))

/** Returns a string with the distinct words of a text, each between spaces. `WORD` would take three times as long. */
export function wordsIn(text: string): string {
  const words = new Set<string>()
  for (let at = 0; at < text.length; at++) {
    const start = at
    while (isInWord[text.charCodeAt(at)]) at++
    if (at > start) words.add(text.slice(start, at))
  }
  return ` ${[...words].join(' ')} `
}

/** Returns the longest word of a name or path, which a text with the whole name must contain. */
export const longestWordOf = (name: string): string =>
  (name.match(WORD) ?? ['']).reduce((a, b) => (b.length > a.length ? b : a))

interface Picked {
  words: string
  wanted: ReadonlySet<string>
  found: readonly string[]
}

const picked = new LruCache<Picked>(16 * 1024 * 1024)
const MOST_NEWS = 50

/**
 * Returns a function that finds the wanted words in a file. `purpose` is part of the cache key, because the words for
 * one purpose hardly change between runs.
 */
export function wordsAmong(
  { known }: Pick<Run, 'known'>,
  purpose: string,
  wanted: ReadonlySet<string>,
): (path: string) => readonly string[] {
  const newsSince = oncePer((before: ReadonlySet<string>) => [...wanted].filter((word) => !before.has(word)))
  const pick = (words: string, last: Picked | undefined): readonly string[] => {
    const others = last?.words === words ? newsSince(last.wanted) : undefined
    if (!last || !others || others.length > MOST_NEWS) return words.split(' ').filter((word) => wanted.has(word))
    const news = others.filter((word) => words.includes(` ${word} `))
    if (news.length === 0 && last.found.every((word) => wanted.has(word))) return last.found
    return [...last.found.filter((word) => wanted.has(word)), ...news]
  }
  return (path) => {
    const name = `${purpose} ${path}`
    const words = known(path, wordsIn)
    const last = picked.get(name)
    if (last?.wanted === wanted && last.words === words) return last.found
    const found = pick(words, last)
    picked.keep(name, { words, wanted, found }, 100)
    return found
  }
}
