import { type EntryDefinition, lineAt, type MountPrefix, type Pack } from '../../contract.ts'
import { codeOf, partsBetween } from '../../shared/code.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { pathIn } from '../../shared/path-values.ts'

const SERVER = /^@ts-rest\/(?:express|fastify|nest|next|serverless)\b/
const IMPORTS_SERVER = /['"]@ts-rest\/(?:express|fastify|nest|next|serverless)\b/

// `server.router(orders, { list: … })`, `createNextRoute(orders, { list: … })`
const IMPLEMENTS = /\b(?:router|createNextRoute)\(\s*([\w$]+)\s*,\s*(?=\{)/g
const ENDPOINT = /^([\w$]+)\s*(?::(?!\s*[\w$.]+\s*$)|\()/

/** Finds the handlers of a contract. It is usually in another file, and contains their methods and paths. */
function entries(text: string): EntryDefinition[] {
  if (!text.includes('@ts-rest/') || !IMPORTS_SERVER.test(text)) return []
  const code = codeOf(text, 'script')
  return Array.from(code.bare.matchAll(IMPLEMENTS), ({ 0: { length }, 1: contract = '', index }) => {
    const open = index + length
    let at = open
    return partsBetween(code, open + 1, code.pair.get(open) ?? open).flatMap((part): EntryDefinition[] => {
      at = text.indexOf(part, at)
      const [, name] = ENDPOINT.exec(part.replace(/^async\s+/, '')) ?? []
      if (!name) return []
      const endpoint = `${contract}.${name}`
      const line = lineAt(text, at)
      return [{ api: 'http', root: `|${endpoint}.method|`, field: `|${endpoint}.path|`, line, on: contract }]
    })
  }).flat()
}

const CONTRACT = /\b(?:const|let|var)\s+([\w$]+)\s*=\s*[\w$]+(?:\(\))?\.router\($/
const LISTED = /^(?:[\w$]+\s*:\s*)?([\w$]+)$/

/** Finds the prefixes of contracts, and the contracts that consist of others. */
function mounts(text: string): MountPrefix[] {
  if (!/contract/i.test(text)) return []
  return methodCalls(text).flatMap(({ method, args: [list = '', options = ''], start }): MountPrefix[] => {
    const [, on] = (method === 'router' && CONTRACT.exec(text.slice(Math.max(0, start - 200), start))) || []
    if (!on || !list.startsWith('{')) return []
    const code = codeOf(list, 'script')
    const others = partsBetween(code, 1, code.pair.get(0) ?? 1).flatMap((part) => LISTED.exec(part)?.[1] ?? [])
    const prefix = pathIn(text, /\bpathPrefix:\s*([^\n,}]+)/.exec(options)?.[1]?.trim())
    return [...(prefix ? [{ prefix, on }] : []), ...others.map((name) => ({ prefix: '', name, on }))]
  })
}

export const tsRest: Pack = {
  id: 'typescript/api/ts-rest',
  name: 'ts-rest',
  libraries: { '@ts-rest/core': ['ts-rest', 'api'] },
  roles: [{ layer: 'entry', imports: SERVER }],
  entries,
  entriesEre: '@ts-rest/',
  mounts: { ere: '\\.router\\(\\{?$|pathPrefix:', find: mounts },
}
