import type { MountPrefix } from '../../contract.ts'
import { type Call, callsOf } from '../calls.ts'
import { functionsIn, type PythonFunction } from '../functions.ts'
import { hasLoopOver, listOf } from '../loops.ts'
import type { RouterNames } from './router-names.ts'

// `ROUTERS = [orders.router, users]`, `API_ROUTES = [(OrderResource, '/orders'), (UserResource, '/users')]`
const LIST = /^(\w*(?:rout|blueprint|bp|namespace|_ns|resource)\w*)\s*(?::[^=\n]*)?=\s*[[(]/gim
export const LIST_ERE =
  '^[A-Za-z_]*(rout|ROUT|lueprint|LUEPRINT|bp|_ns|namespace|esource|ESOURCE)[A-Za-z0-9_]*( *:.*)?[[:space:]]*=[[:space:]]*[[(]'
const ROW = /\((?<=[[(,]\s*\()(?=\s*[A-Z]\w*\s*,\s*u?['"])/g
// `create_app(blueprints=BLUEPRINTS)`
const GIVEN = /(?<![\w.])(\w+(?:\.\w+)*)\((?=[^()]{0,500}\b(?:blueprints|routers)\s*=\s*(\w+)\s*[,)])/g
const ROUTER = /^(\w+)(?:\.(\w+))?$/
// `(orders.router, '/orders')`
const WITH_PREFIX = /^\(\s*(\w+)(?:\.(\w+))?\s*,\s*['"](\/[^'"]*)['"]/

/** Returns the rows of tables that another file passes to `api.add_resource(*row)`, with the table as the router. */
export function resourceRows(text: string): Call[] {
  const lists = callsOf(text, LIST)
  if (lists.length === 0) return []
  return callsOf(text, ROW).flatMap((row) => {
    const list = lists.find(({ start, end }) => start <= row.start && row.end <= end)
    return list ? [{ ...row, names: list.names }] : []
  })
}

/**
 * `for row in API_ROUTES: api.add_resource(*row)` mounts the table, and `api.add_resource(view, *paths)` the function with
 * these parameters. `calls` are those of `add_resource`.
 */
export const tableMounts = (text: string, calls: readonly Call[], nameAt: RouterNames): MountPrefix[] =>
  calls.flatMap(({ names: [on = ''], args, start }) => {
    const [, many = ''] = args.map((arg) => /^\*(\w+)$/.exec(arg)).find(Boolean) ?? []
    const isGiven = ({ params, contains }: PythonFunction) => params.has(many) && contains(start)
    const name = many && (listOf(text, many, start) ?? functionsIn(text).find(isGiven)?.name)
    return name ? [{ prefix: '', name, on: nameAt(on, start) }] : []
  })

/** Mounts routers on the list that contains them, and a list on the function that gets it. Another file mounts these. */
export function listMounts(text: string, nameAt: RouterNames): MountPrefix[] {
  const listed = callsOf(text, LIST).flatMap(({ names: [on = ''], args }): MountPrefix[] => {
    const routers = args.map((each) => ROUTER.exec(each) ?? WITH_PREFIX.exec(each))
    if (routers.includes(null) || hasLoopOver(text, on)) return []
    return routers.map((router) => {
      const [, name, member, prefix = ''] = router ?? []
      return { prefix, name, ...(member && { member }), on }
    })
  })
  const calls = /blueprints|routers/.test(text) ? callsOf(text, GIVEN) : []
  const given = calls.map(({ names: [on = '', name], start }) => ({ prefix: '', name, on: nameAt(on, start) }))
  return [...listed, ...given]
}
