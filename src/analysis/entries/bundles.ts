import { quoted } from '../../packs/contract.ts'
import { codeOf } from '../../packs/shared/code.ts'

// `return { list, place }`, `return bind({ list, place }, db)`, `=> ({ list, place })`
const BUNDLE = /(?:\breturn\b|=>)[^;{}]{0,200}\{((?:\s*[\w$]+\s*,)*\s*[\w$]+\s*,?\s*)\}/

const namesIn = (list: string): string[] => list.match(/[\w$]+/g) ?? []

/**
 * Returns the functions that a piece of code takes from a factory, if that only bundles functions: "list" for
 * `const { list } = createOrders(db)`. Returns undefined if it may use others, too.
 */
export function takenFrom(factory: { name: string; body: string }, piece: string): string[] | undefined {
  const [, list = ''] = BUNDLE.exec(factory.body) ?? []
  const bundle = new Set(namesIn(list))
  const { bare, pair } = codeOf(piece, 'script')
  const taken: string[] = []
  for (const { 0: call, index } of bare.matchAll(new RegExp(`(?<![\\w$.])${quoted(factory.name)}\\(`, 'g'))) {
    const end = pair.get(index + call.length - 1) ?? bare.length
    const [, member] = /^\s*\.\s*([\w$]+)/.exec(bare.slice(end + 1, end + 100)) ?? []
    const before = bare.slice(Math.max(0, index - 300), index)
    const [, some, all] = /\b(?:const|let)\s+(?:\{([^{}]*)\}|([\w$]+))\s*=\s*$/.exec(before) ?? []
    if (member) taken.push(member)
    else if (some) taken.push(...some.split(',').flatMap((each) => namesIn(each)[0] ?? []))
    else if (all) {
      const uses = Array.from(
        bare.slice(end).matchAll(new RegExp(`(?<![\\w$.])${quoted(all)}(?![\\w$])(?:\\.([\\w$]+))?`, 'g')),
      )
      taken.push(...uses.map(([, used = '']) => used))
    } else return undefined
  }
  return taken.length > 0 && taken.every((name) => bundle.has(name)) ? taken : undefined
}
