import { createHash } from 'node:crypto'

/** Returns a short text that identifies a longer one in a cache key. */
export const textHash = (text: string): string => createHash('sha1').update(text).digest('base64')
