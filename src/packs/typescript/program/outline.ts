import type { Outline } from '../../program/outline.ts'

// `@Get(':id')`
const DECORATOR = /^[ \t]+@(?:[A-Z]\w*\.)?(?:http)?(?:get|post|put|patch|delete|all|head|options)\(/i
// `app.get('/orders', async (req, res, next) => {`, `function show(req: Request, res: Response) {`
const HANDLER = /\(\s*_?(?:req|request)\b[^(),]*(?:,[^(),]*){0,2}\)[^(),;]*\{$/
// Such a handler may only accept some methods, or none.
const FOR_ALL = /\.(?:use|all|any)\(/
const MAY_HAVE = new RegExp(`${DECORATOR.source}|${HANDLER.source}`, 'im')
// `orders(req, res)` may call a router, and `next()` at the end another handler.
const PASSES_ON = /(?<![\w$.])[\w$]+\(\s*_?(?:req|request)\s*,/
const CALLS_NEXT = /^\s*_?next\(/i

/** Leaves out the bodies of functions that only handle requests. */
export function outlineOf(text: string): Outline | undefined {
  if (!MAY_HAVE.test(text)) return undefined
  const all = text.split('\n')
  const kept: number[] = []
  /** The indentation of the decorators above a method, until its body begins. */
  let decorated: string | undefined
  for (let at = 0; at < all.length; at++) {
    kept.push(at)
    const line = all[at]!
    const code = line.trimStart()
    const indent = line.slice(0, line.length - code.length)
    if (DECORATOR.test(line)) decorated = indent
    const isMethod = indent === decorated && !code.startsWith('@') && code.endsWith('{')
    // A short method, or a property
    if (isMethod || (indent === decorated && /[};]$/.test(code))) decorated = undefined
    const isHandler = code.endsWith('{') && HANDLER.test(line) && !FOR_ALL.test(line)
    const end = isMethod || isHandler ? endOfBody(all, at, indent, isMethod) : undefined
    if (end !== undefined) at = end - 1
  }
  return { text: kept.map((line) => all[line]).join('\n'), lines: kept.map((line) => line + 1) }
}

/** Returns the line with the closing brace; undefined if the body must be kept, or isn't formatted. */
function endOfBody(all: readonly string[], start: number, indent: string, isMethod: boolean): number | undefined {
  let quotes = 0
  let last = ''
  for (let at = start + 1; at < all.length; at++) {
    const line = all[at]!
    if (line.startsWith(indent) && /^(?:\s|$)/.test(line.slice(indent.length))) {
      quotes += line.split('`').length - 1
      if (!isMethod && PASSES_ON.test(line)) return undefined
      if (line.trim()) last = line
    } else if (line.trim()) {
      const isWhole = line.startsWith(`${indent}}`) && quotes % 2 === 0
      return isWhole && (isMethod || !CALLS_NEXT.test(last)) ? at : undefined
    }
  }
  return undefined
}
