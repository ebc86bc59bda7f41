import { isWord, LINE } from './code-tokens.ts'
import { parametersAt } from './idle-code.ts'

/** A parameter that callers may leave out. */
export interface Option {
  name: string
  /** The position of the parameter; Infinity if it can only be passed by name. */
  at: number
  /** Whether it is a field of the object at this position. */
  isField: boolean
}

export interface Parameter extends Option {
  /** Its tokens in the parameter list. */
  start: number
  end: number
  /** The default value; empty without one. */
  value: readonly string[]
}

export const OPENS = /^[([{]$/
const CLOSES = /^[)\]}]$/

/** Returns the position of the bracket that closes the one at `start`. */
export function closing(texts: readonly string[], start: number): number {
  let depth = 0
  for (let at = start; at < texts.length; at++) {
    if (OPENS.test(texts[at]!)) depth++
    else if (CLOSES.test(texts[at]!) && --depth === 0) return at
  }
  return texts.length
}

/** Returns the ranges between the commas of a list. */
export function itemsIn(texts: readonly string[], open: number): [start: number, end: number][] {
  const [items, end]: [[number, number][], number] = [[], closing(texts, open)]
  let start = open + 1
  for (let at = start; at <= end; at++) {
    if (OPENS.test(texts[at] ?? '')) at = closing(texts, at)
    else if (at === end || texts[at] === ',') {
      if (at > start) items.push([start, at])
      start = at + 1
    }
  }
  return items
}

/** Returns undefined if the code doesn't begin with a function. */
export function parametersOf(texts: readonly string[], open = parametersAt(texts)): Parameter[] | undefined {
  // A call like `cache(async (id) => …)` has other parameters.
  if (open === -1 || !/^(?:\{|=>|:|->)$/.test(texts[closing(texts, open) + 1] ?? '')) return undefined
  // `order.pay(total)` doesn't pass the first parameter of `pay(self, total)`.
  const own = /^\.?(?:self|cls|this)$/.test(texts[open + 1] ?? '') ? 1 : 0
  const items = itemsIn(texts, open)
  const star = items.findIndex(([start]) => texts[start] === '*')
  return items.flatMap(([start, end], index): Parameter[] => {
    const at = star !== -1 && index > star ? Number.POSITIVE_INFINITY : index - own
    const isObject = texts[start] === '{'
    const parts = isObject ? itemsIn(texts, start) : ([[start, end]] as const)
    return parts.flatMap(([start, end]) => {
      const name = (texts[start] ?? '').replace(/^\./, '')
      const assigned = texts.indexOf('=', start)
      const value = assigned > 0 && assigned < end ? texts.slice(assigned + 1, end) : []
      return isWord(name) ? { name, at, isField: isObject, start, end, value } : []
    })
  })
}

/** Removes an item of a list with one of its commas. */
export function removeItem(texts: string[], start: number, end: number): boolean {
  const isAfter = texts[start - 1] === ','
  return texts.splice(isAfter ? start - 1 : start, end - start + Number(isAfter || texts[end] === ',')).length > 0
}

// Tokens around a condition
const EDGE = /^(?:[,:;?=!]|=>|\.{3}|\|\||\?\?|or|not|return|if|elif|else|while|yield|await)$/
const isEdge = (text: string): boolean => EDGE.test(text) || text.startsWith(LINE)

export function conditionAround(texts: readonly string[], at: number): [start: number, end: number] {
  let [start, end] = [at, at + 1]
  for (let before = texts[start - 1]; before && !isEdge(before) && !OPENS.test(before); before = texts[start - 1])
    start = CLOSES.test(before) ? opening(texts, start - 1) : start - 1
  for (let after = texts[end]; after && !isEdge(after) && !CLOSES.test(after); after = texts[end])
    end = OPENS.test(after) ? closing(texts, end) + 1 : end + 1
  return [start, end]
}

export function opening(texts: readonly string[], end: number): number {
  let depth = 0
  for (let at = end; at >= 0; at--) {
    if (CLOSES.test(texts[at]!)) depth++
    else if (OPENS.test(texts[at]!) && --depth === 0) return at
  }
  return 0
}

/** Returns the position of the bracket around a token; -1 without one. */
export function bracketAround(texts: readonly string[], at: number): number {
  let open = at - 1
  while (open >= 0 && !OPENS.test(texts[open]!)) open = CLOSES.test(texts[open]!) ? opening(texts, open) - 1 : open - 1
  return open
}

/** Returns the level of a line of Python code; Infinity for tokens that don't start one. */
export const levelOf = (text = ''): number =>
  text.startsWith(LINE) ? Number(text.slice(LINE.length)) : Number.POSITIVE_INFINITY

/** Moves the lines of a range of Python code out by a level. */
export function outdent(texts: string[], start: number, end: number): void {
  for (let at = start; at < end; at++) if (texts[at]!.startsWith(LINE)) texts[at] = `${LINE}${levelOf(texts[at]) - 1}`
}

/** Returns the position of the line after a block of Python code. `end` is the end of its first line. */
export function endOfBlock(texts: readonly string[], line: number, end: number): number {
  const level = levelOf(texts[line])
  let next = end
  while (next < texts.length && levelOf(texts[next]) > level) next++
  return next
}
