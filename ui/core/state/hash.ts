/** FNV-1a over UTF-16 code units. Start with `START`, then pass the result on to hash several texts as one. */
export const START = 2166136261

export function hashOn(hash: number, text: string): number {
  let next = hash
  for (let at = 0; at < text.length; at++) next = Math.imul(next ^ text.charCodeAt(at), 16777619)
  return next
}

export function hashWord(hash: number): string {
  return (hash >>> 0).toString(36)
}
