import { keeping } from '../../../../common/once.ts'
import { type MountPrefix, quoted } from '../../contract.ts'
import { givingPath } from '../../shared/given-paths.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { type Call, callsOf } from '../calls.ts'
import { functionsIn } from '../functions.ts'
import { pathGiven } from './prefixes.ts'

/**
 * Identifies a router by its name at a position: "orders/router" for a variable of the function `orders`, "orders" for
 * its parameter, and otherwise the name itself. Several functions may use the same name. `orders.router` keeps the name
 * of an imported module, but not that of an object.
 */
export type RouterNames = (name: string, index: number) => string

const IMPORT = /^(?:import|from)\b.*/gm

const wordsImported = ofLastText(
  (text): ReadonlySet<string> =>
    new Set((text.match(IMPORT) ?? []).flatMap((line) => line.match(/(?<![\w.])\w+/g) ?? [])),
)

/** `created` are the assignments of new routers, with the variable as the first name. */
export function routerNames(text: string, created: readonly Call[]): RouterNames {
  const bindingsOf = keeping((name) => {
    const variables = created.filter(({ names }) => names[0] === name).map(({ start }) => start)
    return functionsIn(text).flatMap((fn) => {
      if (fn.params.has(name)) return { ...fn, router: fn.name }
      return variables.some(fn.contains) ? { ...fn, router: `${fn.name}/${name}` } : []
    })
  })
  const isImported = (name: string) => wordsImported(text).has(name)
  const isGlobal = (name: string) => new RegExp(`^${quoted(name)}\\s*(?::[^=\\n]*)?=`, 'm').test(text)
  return (receiver, index) => {
    const [module = '', ...members] = receiver.split('.')
    const name = members.at(-1) ?? module
    if (members.length === 1 && isImported(module)) return receiver
    const bindings = bindingsOf(name)
    const here = bindings.findLast(({ contains }) => contains(index))
    // Another function may return its router with other values: `app, api = create()`.
    const [only, ...others] = here || isImported(name) ? [] : bindings.filter(({ router }) => router.includes('/'))
    return here?.router ?? (only && others.length === 0 && !isGlobal(name) ? only.router : name)
  }
}

// These methods mount the router on another one.
const MOUNTS = /^(?:include_router|register_blueprint|blueprint|mount|add_router|add_subapp|add_namespace)$/

// A plugin may choose the prefix: `Blueprint('orders', url_prefix='/' + kind)`. Such routes aren't further ones.
const CHOSEN_PREFIX = /^(?:url_)?prefix\s*=\s*(?!(['"])(?:(?!\1).)*\1$)/

/**
 * Finds the functions that get a router to register routes: `add_orders(router)`, `orders.add_routes(api)`. Some also get
 * the path.
 */
export function routersGiven(text: string, created: readonly Call[], nameAt: RouterNames): MountPrefix[] {
  const routers = [...new Set(created.map(({ names: [name = ''] }) => name))]
  return routers.flatMap((router) => {
    const isChosen = created.some(
      ({ names: [name], args }) => name === router && args.some((arg) => CHOSEN_PREFIX.test(arg)),
    )
    const calls = `(?<![\\w.])(?=\\w)(?<!\\bdef\\s+)(\\w+)(?:\\.(\\w+))?\\((?=[^()]{0,300}(?<![\\w.])${quoted(router)}\\s*[,)])`
    return callsOf(text, new RegExp(calls, 'g')).flatMap((call): MountPrefix[] => {
      const { names, start } = call
      const [name = '', member] = names
      if (routers.includes(name) || MOUNTS.test(member ?? '') || /^[A-Z]/.test(member ?? name)) return []
      const path = pathGiven(text, call)
      const prefix = path ? givingPath('', path) : ''
      return [
        { prefix, name, ...(member && { member }), on: nameAt(router, start), ...(!isChosen && { isCopy: true }) },
      ]
    })
  })
}
