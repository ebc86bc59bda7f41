import { keeping, once } from '../../../../common/once.ts'
import { type MountPrefix, quoted } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { endOfBlock } from '../blocks.ts'
import { type Call, callsOf } from '../calls.ts'

/**
 * Identifies a router by its name at a position: "orders/router" for a variable of the function `orders`, "orders" for
 * its parameter, and otherwise the name itself. Several functions may use the same name.
 */
export type RouterNames = (name: string, index: number) => string

const FUNCTION = /^([ \t]*)(?:async[ \t]+)?def[ \t]+(\w+)\(/gm

/** `created` are the assignments of new routers, with the variable as the first name. */
export function routerNames(text: string, created: readonly Call[]): RouterNames {
  const { bare } = codeOf(text, 'python')
  const functions = callsOf(text, FUNCTION).map(({ names: [indent = '', name = ''], args, start, end }) => {
    const last = once(() => endOfBlock(bare, indent, end))
    return { name, args, contains: (index: number) => start < index && index < last() }
  })
  const bindingsOf = keeping((name) => {
    const variables = created.filter(({ names }) => names[0] === name).map(({ start }) => start)
    return functions.flatMap((fn) => {
      if (fn.args.some((arg) => /^\w+/.exec(arg)?.[0] === name)) return { ...fn, router: fn.name }
      return variables.some(fn.contains) ? { ...fn, router: `${fn.name}/${name}` } : []
    })
  })
  return (name, index) => bindingsOf(name).findLast(({ contains }) => contains(index))?.router ?? name
}

// These methods mount the router on another one.
const MOUNTS = /^(?:include_router|register_blueprint|blueprint|mount|add_router|add_namespace)$/

/** Finds the functions that get a router to register routes: `add_orders(router)`, `orders.add_routes(api)`. */
export function routersGiven(text: string, created: readonly Call[], nameAt: RouterNames): MountPrefix[] {
  const routers = [...new Set(created.map(({ names: [name = ''] }) => name))]
  return routers.flatMap((router) => {
    const calls = `(?<![\\w.])(?=\\w)(?<!\\bdef\\s+)(\\w+)(?:\\.(\\w+))?\\((?=[^()]{0,300}(?<![\\w.])${quoted(router)}\\s*[,)])`
    return callsOf(text, new RegExp(calls, 'g')).flatMap(({ names: [name = '', member], start }): MountPrefix[] => {
      if (routers.includes(name) || MOUNTS.test(member ?? '') || /^[A-Z]/.test(member ?? name)) return []
      return [{ prefix: '', name, ...(member && { member }), on: nameAt(router, start) }]
    })
  })
}
