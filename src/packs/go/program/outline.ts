import type { Outline } from '../../program/outline.ts'

// Middleware is a closure: `next.ServeHTTP(w, r)`. Other handlers only matter if they call routers with a part of the
// path, or create one.
export const FORWARDS = /\.ServeHTTP\(/
export const DISPATCHES = /\b(?:StripPrefix|NewRouter|NewServeMux)\(/

// `func (h *Handler) list(w http.ResponseWriter, r *http.Request) {`, `func list(c *gin.Context) {`
const HANDLER =
  /^func (?:\([^()]*\) )?\w+\((?:\w+ http\.ResponseWriter, \w+ \*http\.Request|\w+ \*?(?:gin\.Context|echo\.Context|fiber\.Ctx))\)(?: error)? \{$/
const MAY_HAVE = new RegExp(HANDLER.source, 'm')
// Such a handler may only accept some methods.
const READS_METHOD = /\bmethod\b/i

/** Leaves out the bodies of functions that only handle requests. */
export function outlineOf(text: string): Outline | undefined {
  if (!MAY_HAVE.test(text)) return undefined
  const all = text.split('\n')
  const last = all.lastIndexOf('}')
  const kept: number[] = []
  for (let at = 0; at < all.length; at++) {
    kept.push(at)
    if (at > last || !HANDLER.test(all[at]!)) continue
    const end = all.indexOf('}', at)
    const code = all.slice(at, end).join('\n')
    // In a string between backticks, a line may look like the end.
    const isWhole = code.split('`').length % 2 === 1
    if (isWhole && ![READS_METHOD, FORWARDS, DISPATCHES].some((signs) => signs.test(code))) at = end - 1
  }
  return { text: kept.map((line) => all[line]).join('\n'), lines: kept.map((line) => line + 1) }
}
