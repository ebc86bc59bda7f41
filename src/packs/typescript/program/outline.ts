import type { Outline } from '../../program/outline.ts'

// `@Get(':id')`
const DECORATOR = /^([ \t]+)@(?:[A-Z]\w*\.)?(?:http)?(?:get|post|put|patch|delete|all|head|options)\(/i
const HAS_DECORATOR = new RegExp(DECORATOR.source, 'im')

const LONGEST_SIGNATURE = 100

/** Leaves out the bodies of methods with a decorator for their route, because those only handle requests. */
export function outlineOf(text: string): Outline | undefined {
  if (!HAS_DECORATOR.test(text)) return undefined
  const all = text.split('\n')
  const kept: number[] = []
  const ends = new Map<string, number>()
  for (let at = 0; at < all.length; at++) {
    kept.push(at)
    const [, indent] = DECORATOR.exec(all[at]!) ?? []
    if (indent === undefined) continue
    const known = ends.get(indent) ?? -1
    const end = known < at ? all.indexOf(`${indent}}`, at) : known
    ends.set(indent, end)
    // The code isn't formatted, or isn't complete.
    if (end === -1) return undefined
    const start = startOfBody(all, indent, at, end)
    if (start === undefined) continue
    while (at < start) kept.push(++at)
    at = end - 1
  }
  return { text: kept.map((line) => all[line]).join('\n'), lines: kept.map((line) => line + 1) }
}

/** Returns the line with the opening brace of a method; undefined if other code may follow before the closing one. */
function startOfBody(all: readonly string[], indent: string, from: number, end: number): number | undefined {
  for (let at = from; at < Math.min(end, from + LONGEST_SIGNATURE); at++) {
    const line = all[at]!
    const code = line.slice(indent.length)
    if (!line.startsWith(indent) || !code || /^\s/.test(code)) continue
    // A short method, or a property
    if (/[};]\s*$/.test(code)) return undefined
    if (code.startsWith('@') || !code.endsWith('{')) continue
    const body = all.slice(at + 1, end)
    const isInside = body.every((each) => !each.trim() || /^\s/.test(each.slice(indent.length)))
    // A template may contain the closing brace.
    const isWhole = body.join('\n').split('`').length % 2 === 1
    return isInside && isWhole ? at : undefined
  }
  return undefined
}
