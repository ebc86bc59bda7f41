import { once } from '../../../common/once.ts'

const DECLARATIONS = /^(?:func\b|type\b|var\b|const\b|\})/gm
const ASSIGNED = /:=(?<=((?:\w+[ \t]*,[ \t]*)*\w+)[ \t]*:=)/g
const VARIABLE = /\bvar[ \t]+(?<=^[ \t]+var[ \t]+)(\w+)/gm
const SIGNATURE = /\bfunc\b([^{}]{0,1000})/g
// `(orders *Orders, a, b int)`
const PARAMETERS = /[(,]\s*((?:\w+\s*,\s*)*\w+)\s+(?=[\w*[.(])/g

function namesIn(code: string): ReadonlySet<string> {
  const names = new Set<string>()
  const add = (text: string, pattern: RegExp) => {
    for (const [, list = ''] of text.matchAll(pattern)) for (const name of list.split(',')) names.add(name.trim())
  }
  add(code, ASSIGNED)
  add(code, VARIABLE)
  for (const [, signature = ''] of code.matchAll(SIGNATURE)) add(signature, PARAMETERS)
  return names
}

/** The keys of these literals are values. */
const HAS_KEYS = /\bmap\[|\[\.{3}\]/

/** A function, or the code between functions. */
export interface Part {
  /** Parameters and variables, which hide the names of the package. */
  names(): ReadonlySet<string>
  /** Whether names before a colon may be values instead of fields. */
  hasKeys(): boolean
}

/** Returns a function for the part around a position. It is fast for ascending positions. */
export function partsOf(code: string): (index: number) => Part {
  const starts = [0, ...Array.from(code.matchAll(DECLARATIONS), ({ index }) => index)]
  let at = -1
  let part: Part | undefined
  return (index) => {
    let next = index < (starts[at] ?? 0) ? 0 : Math.max(at, 0)
    while ((starts[next + 1] ?? Number.POSITIVE_INFINITY) <= index) next++
    if (!part || next !== at) {
      const own = code.slice(starts[next], starts[next + 1])
      part = { names: once(() => namesIn(own)), hasKeys: () => HAS_KEYS.test(own) }
      at = next
    }
    return part
  }
}
