import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { GIVEN_PATH, givingPath } from '../../shared/given-paths.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { templatePath } from './paths.ts'

// `config.add_route('order', '/orders/{id}')`
const ROUTE = /\bconfig\.add_route\(/g
// `@view_config(route_name='order', request_method='POST')`, also `@api_view_config(…)` of the application
const VIEW = /^([ \t]*)@(?:\w+\.)*(?:\w+_)?view_config\(/gm
// `@view_defaults(route_name='order')`, for the methods of a class
const DEFAULTS = /^@(?:\w+\.)*view_defaults\(/gm
const CLASS = /^class\s+\w+/gm
// `config.add_view(show_order, route_name='order')`
const ADDED_VIEW = /\bconfig\.add_view\(/g

/** A view only names its route, whose path is usually in another file. */
function entries(text: string): EntryDefinition[] {
  if (!/view_config|config\.add_view\(/.test(text)) return []
  const defaults = callsOf(text, DEFAULTS)
  const classes = defaults.length > 0 ? callsOf(text, CLASS) : []
  const defaultsFor = (view: Call) => {
    const own = classes.findLastIndex(({ start }) => start < view.start)
    const [from = 0, to = 0] = [classes[own - 1]?.start, classes[own]?.start]
    return defaults.find(({ start }) => from < start && start < to)?.args ?? []
  }
  const decorated = callsOf(text, VIEW).flatMap((call) =>
    // The first of two arguments with the same name counts.
    routesOf(text, call.names[0] ? { ...call, args: [...call.args, ...defaultsFor(call)] } : call),
  )
  const added = callsOf(text, ADDED_VIEW).flatMap((call) => {
    const handler = argumentOf(call, 'view', 0)
    return handler && /^[\w.]+$/.test(handler) ? routesOf(text, call).map((route) => ({ ...route, handler })) : []
  })
  return [...decorated, ...added]
}

function routesOf(text: string, call: Call): EntryDefinition[] {
  const route = textIn(text, argumentOf(call, 'route_name'))
  // Applications add predicates with similar names.
  const methods = argumentOf(call, 'requ(?:est|ire)_methods?')?.match(/\b[A-Z]+\b/g) ?? ['ALL']
  return route
    ? methods.map((root) => ({ api: 'http', root, field: GIVEN_PATH, line: call.line, on: `@${route}` }))
    : []
}

function mounts(text: string): MountPrefix[] {
  if (!text.includes('config.add_route(')) return []
  return callsOf(text, ROUTE).flatMap((call) => {
    const name = textIn(text, argumentOf(call, 'name', 0))
    const path = textIn(text, argumentOf(call, 'pattern', 1))
    return name && path !== undefined ? [{ prefix: givingPath('', templatePath(path)), on: `@${name}` }] : []
  })
}

export const pyramid: Pack = {
  id: 'python/api/pyramid',
  name: 'Pyramid',
  libraries: { pyramid: ['Pyramid', 'framework'] },
  roles: [{ layer: 'entry', registers: /^[ \t]*@(?:\w+\.)*view_config\(|\bconfig\.add_route\(/m }],
  entries,
  entriesEre: 'view_config\\(|config\\.add_view\\(',
  mounts: { ere: 'config\\.add_route\\(', find: mounts },
}
