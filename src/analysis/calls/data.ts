import { once } from '../../../common/once.ts'
import { functionsOf, languageOf } from '../../packs/registry.ts'
import { lineCounter } from '../../packs/shared/line-counter.ts'
import { endOfBody } from '../text/bodies.ts'

// `const OPEN = 'open'`, `PAGES: list[int] = [`, `enum Status {`, `class Status(str, Enum):`
const DATA = {
  script:
    /^(?:export\s+)?(?:declare\s+)?(?:(?:const\s+)?enum\s+([\w$]+)|(?:const|let|var)\s+([\w$]+)(?:\s*:[^=\n]+)?\s*=\s*(?:['"`\d[{-]|(?:true|false|null)\b|new (?:Map|RegExp|Set)\b))/gm,
  python:
    /^(?:class\s+(\w+)\([^()\n]*Enum\b|([A-Za-z_]\w*)(?:\s*:[^=\n]+)?\s*=\s*(?:["'\d[{(-]|(?:True|False|None)\b|(?:dict|frozenset|re\.compile|set|tuple)\())/gm,
}

/** A reading that returns the types, enums and values of a file. Other code can use them, but not call them. */
export function dataIn(text: string, path: string): string[] {
  const { id, syntax, declarations, pureTypes } = languageOf(path)
  if (id === 'go') return declarations(text).map(({ name }) => name)
  const lineOf = lineCounter(text)
  const functions = once(() => functionsOf(text, path))
  const lines = once(() => text.split('\n'))
  const values = Array.from(text.matchAll(DATA[syntax]), ({ 0: start, 1: type, 2: value = '', index }) => {
    if (type || !start.endsWith('{')) return type ?? value
    // `const orders = { place() { … } }`
    const line = lineOf(index)
    const end = endOfBody(lines(), line)
    return functions().some((fn) => fn.line >= line && fn.line < end) ? [] : value
  })
  return [...(pureTypes?.(text) ?? []), ...values.flat()]
}
