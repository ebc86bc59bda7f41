const DECLARATIONS = /^(?:func\b|type\b|var\b|const\b|\})/gm
const ASSIGNED = /:=(?<=((?:\w+[ \t]*,[ \t]*)*\w+)[ \t]*:=)/g
const VARIABLE = /^[ \t]+var[ \t]+(\w+)/gm
const SIGNATURE = /\bfunc\b([^{}]{0,1000})/g
// `(orders *Orders, a, b int)`
const PARAMETERS = /[(,]\s*((?:\w+\s*,\s*)*\w+)\s+(?=[\w*[.(])/g

const namesIn = (function_: string): ReadonlySet<string> => {
  const signatures = Array.from(function_.matchAll(SIGNATURE), ([, signature = '']) => signature)
  const found = [
    ...function_.matchAll(ASSIGNED),
    ...function_.matchAll(VARIABLE),
    ...signatures.flatMap((signature) => [...signature.matchAll(PARAMETERS)]),
  ]
  return new Set(found.flatMap(([, names = '']) => names.split(/\s*,\s*/)))
}

/**
 * Returns a function for the names that hide those of the package at a position: parameters and variables. It is fast for
 * ascending positions.
 */
export function localNames(code: string): (index: number) => ReadonlySet<string> {
  const starts = [0, ...Array.from(code.matchAll(DECLARATIONS), ({ index }) => index)]
  let [part, names] = [-1, new Set<string>() as ReadonlySet<string>]
  return (index) => {
    let at = index < (starts[part] ?? 0) ? 0 : Math.max(part, 0)
    while ((starts[at + 1] ?? Number.POSITIVE_INFINITY) <= index) at++
    if (at !== part) [part, names] = [at, namesIn(code.slice(starts[at], starts[at + 1]))]
    return names
  }
}
