import type { MountPrefix } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { joinPath } from '../../shared/http.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { partsOf, prefixIn, propertiesOf } from './routers.ts'

/** The routes of a module's controllers begin with the path that the application gives to the module. */
export const moduleMounts = (text: string): MountPrefix[] => [...modulePaths(text), ...controllersOfModules(text)]

// Often in a file of its own: `export const routes: Routes = [{ path: 'shop', module: ShopModule }]`
const LIST = /\b(\w+)\s*:\s*Routes\s*=/

/** Reads `RouterModule.register([{ path: 'shop', module: ShopModule }])`. */
function modulePaths(text: string): MountPrefix[] {
  const [, list] = (text.includes('Routes') && LIST.exec(text)) || []
  if (list) return modulesIn(text, listNamed(text, list))
  if (!text.includes('RouterModule.')) return []
  const call = methodCalls(text).find(({ owner, method }) => owner === 'RouterModule' && method === 'register')
  const [given = ''] = call?.args ?? []
  return modulesIn(text, listIn(text, given))
}

/** Returns the list behind a name, or the given one. */
const listIn = (text: string, given: string) => (/^\w+$/.test(given) ? listNamed(text, given) : given)

function listNamed(text: string, name: string): string {
  const assigned = new RegExp(`\\b(?:const|let|var)\\s+${name}\\s*(?::[^=]{0,100})?=\\s*(?=\\[)`)
  const { bare, pair } = codeOf(text, 'script')
  const found = assigned.exec(bare)
  if (!found) return ''
  const start = found.index + found[0].length
  return text.slice(start, (pair.get(start) ?? start) + 1)
}

function modulesIn(text: string, list: string, outer = ''): MountPrefix[] {
  return partsOf(list).flatMap((each) => {
    // Children may also be modules without a path of their own.
    if (/^\w+$/.test(each)) return { prefix: outer, name: each }
    const { path, module, children = '' } = propertiesOf(each)
    const prefix = joinPath(outer, prefixIn(text, path) ?? '')
    return [...(module ? [{ prefix, name: module }] : []), ...modulesIn(text, children, prefix)]
  })
}

function controllersOfModules(text: string): MountPrefix[] {
  if (!text.includes('@Module(')) return []
  const { bare, pair } = codeOf(text, 'script')
  return Array.from(bare.matchAll(/@Module\(/g), ({ 0: start, index }) => {
    const open = index + start.length - 1
    const end = pair.get(open) ?? open
    const [, on] = /\bclass\s+(\w+)/.exec(bare.slice(end, end + 300)) ?? []
    const { controllers = '' } = propertiesOf(text.slice(open + 1, end).trim())
    return partsOf(listIn(text, controllers)).flatMap((name) =>
      on && /^\w+$/.test(name) ? { prefix: '', name, on } : [],
    )
  }).flat()
}
