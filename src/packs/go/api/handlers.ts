import { handlerRef } from '../handler-ref.ts'

const ADAPTED =
  /^(?:http\.HandlerFunc|http\.Handler|echo\.WrapHandler|gin\.Wrap[FH]|adaptor\.HTTPHandlerFunc)\(([\s\S]*)\)$/

/** Returns the name of the handler in the text after a route's path. */
export function handlerOf(rest: string): string | undefined {
  let handler = lastArgument(rest)
  if (/^func\s*\(/.test(handler)) return undefined
  for (let wraps = 0; wraps < 3; wraps++) handler = ADAPTED.exec(handler)?.[1]?.trim() ?? handler
  return handlerRef(handler)
}

export function lastArgument(rest: string): string {
  const all = ['']
  let depth = 0
  for (const character of rest) {
    if (/[({[]/.test(character)) depth++
    else if (/[)}\]]/.test(character) && depth-- === 0) break
    if (character === ',' && depth === 0) all.push('')
    else all[all.length - 1] += character
  }
  return all.map((argument) => argument.trim()).findLast(Boolean) ?? ''
}
