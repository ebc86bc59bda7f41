const DECLARATIONS = /^(?:func\b|type\b|var\b|const\b|\})/gm
const ASSIGNED = /:=(?<=((?:\w+[ \t]*,[ \t]*)*\w+)[ \t]*:=)/g
const VARIABLE = /\bvar[ \t]+(?<=^[ \t]+var[ \t]+)(\w+)/gm
const SIGNATURE = /\bfunc\b([^{}]{0,1000})/g
// `(orders *Orders, a, b int)`
const PARAMETERS = /[(,]\s*((?:\w+\s*,\s*)*\w+)\s+(?=[\w*[.(])/g

const namesIn = (code: string): ReadonlySet<string> => {
  const signatures = Array.from(code.matchAll(SIGNATURE), ([, signature = '']) => signature)
  const found = [
    ...code.matchAll(ASSIGNED),
    ...code.matchAll(VARIABLE),
    ...signatures.flatMap((signature) => [...signature.matchAll(PARAMETERS)]),
  ]
  return new Set(found.flatMap(([, names = '']) => names.split(/\s*,\s*/)))
}

/** The keys of these literals are values. */
const HAS_KEYS = /\bmap\[|\[\.{3}\]/

/** A function, or the code between functions. */
interface Part {
  /** Parameters and variables, which hide the names of the package. */
  names: ReadonlySet<string>
  /** Whether names before a colon may be values instead of fields. */
  hasKeys: boolean
}

/** Returns a function for the part around a position. It is fast for ascending positions. */
export function partsOf(code: string): (index: number) => Part {
  const starts = [0, ...Array.from(code.matchAll(DECLARATIONS), ({ index }) => index)]
  let at = -1
  let part: Part = { names: new Set(), hasKeys: false }
  return (index) => {
    let next = index < (starts[at] ?? 0) ? 0 : Math.max(at, 0)
    while ((starts[next + 1] ?? Number.POSITIVE_INFINITY) <= index) next++
    if (next !== at) {
      const own = code.slice(starts[next], starts[next + 1])
      part = { names: namesIn(own), hasKeys: HAS_KEYS.test(own) }
      at = next
    }
    return part
  }
}
