/** FNV-1a over a text's UTF-16 units, begun with `START` and carried on from text to text. */
export const START = 2166136261

export function hashOn(hash: number, text: string): number {
  let next = hash
  for (let at = 0; at < text.length; at++) next = Math.imul(next ^ text.charCodeAt(at), 16777619)
  return next
}

/** A finished hash as a short text. */
export function hashWord(hash: number): string {
  return (hash >>> 0).toString(36)
}
