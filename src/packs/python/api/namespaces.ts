import type { MountPrefix } from '../../contract.ts'
import { argumentOf, callsOf, textIn } from '../calls.ts'
import { unrolled } from '../loops.ts'
import { templatePath } from './paths.ts'
import type { RouterNames } from './router-names.ts'

// Flask-RESTX: `orders = Namespace('orders', path='/sales')`, `orders = api.namespace('orders')`
const NAMESPACE = /^[ \t]*(\w+)\s*=\s*(?:(\w+)\.namespace|[\w.]*\bNamespace)\(/gm
// `api.add_namespace(orders, path='/v1/orders')`
const ADDED = /\b(\w+)\.add_namespace\(/g

/** Without a path, a namespace is mounted at its name. */
export function namespaceMounts(text: string, nameAt: RouterNames): MountPrefix[] {
  const created = callsOf(text, NAMESPACE).flatMap((call): MountPrefix[] => {
    const [name, api] = call.names
    const path = textIn(text, argumentOf(call, 'path', 2) ?? argumentOf(call, 'name', 0))
    // A name such as 'Orders of today' is only a title. Such namespaces are mounted at a path.
    if (path === undefined || !/^[a-z\d_/<>:|.-]*$/.test(path)) return []
    const prefix = templatePath(path)
    return api ? [{ prefix, name, on: nameAt(api, call.start) }] : [{ prefix, on: name, byDefault: true }]
  })
  const added = unrolled(text, callsOf(text, ADDED)).flatMap((call): MountPrefix[] => {
    const [, name, member] = /^(\w+)(?:\.(\w+))?$/.exec(argumentOf(call, 'ns', 0) ?? '') ?? []
    const prefix = templatePath(textIn(text, argumentOf(call, 'path', 1)) ?? '')
    return name ? [{ prefix, name, ...(member && { member }), on: nameAt(call.names[0] ?? '', call.start) }] : []
  })
  return [...created, ...added]
}
