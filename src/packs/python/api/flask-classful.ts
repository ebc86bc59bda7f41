import { firstFound } from '../../../../common/first-found.ts'
import { joinPath } from '../../shared/http.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import type { PythonClass } from '../classes.ts'
import { methodsOf } from './methods.ts'
import { templatePath } from './paths.ts'
import type { RouterNames } from './router-names.ts'
import { routersIn } from './routers.ts'

// `OrderView.register(orders)`
const REGISTERED = /^[ \t]*([A-Z]\w*)\.register\(/gm

/** Returns the calls that register a class on a blueprint or an application, with the router as the first name. */
export function registeredViews(text: string, nameAt: RouterNames): Call[] {
  const isRouter = (name: string) => name === 'app' || routersIn(text).some(({ names }) => names[0] === name)
  return callsOf(text, REGISTERED).flatMap((call) => {
    const [handler = ''] = call.names
    const router = argumentOf(call, 'app', 0) ?? ''
    const path = argumentOf(call, 'route_prefix') ?? "''"
    return isRouter(router) ? [{ ...call, names: [nameAt(router, call.start)], args: [path, handler] }] : []
  })
}

interface Route {
  root: string
  path: string
  by: readonly string[]
}

const PREFIX = /^[ \t]+route_prefix\s*=\s*(['"])([^'"]*)\1/m
const BASE = /^[ \t]+route_base\s*=\s*(['"])([^'"]*)\1/m
const ROUTE = /^[ \t]*@(?:\w+\.)?route\(/gm
const DEFINITION = /^[ \t]*(?:async\s+)?def\s+\w+\(/gm
const VERBS = new Map([
  ['index', 'GET'],
  ...['get', 'post', 'put', 'patch', 'delete'].map((verb) => [verb, verb.toUpperCase()] as const),
])

/** Returns the routes of a class whose methods are named after them. Others have a decorator. */
export function routesByName(
  family: readonly PythonClass[],
  methods: readonly { name: string; text: string }[],
): Route[] {
  if (!family.some(({ bases }) => /\bFlaskView\b/.test(bases))) return []
  const written = (form: RegExp) => firstFound(family, ({ body }) => form.exec(body)?.[2])
  const base = written(BASE) ?? family[0]?.name.replace(/View$/, '').toLowerCase() ?? ''
  const above = joinPath(templatePath(written(PREFIX) ?? ''), templatePath(base))
  const own = methods.filter(({ name }, at) => methods.findIndex((each) => each.name === name) === at)
  return own.flatMap(({ name, text }): Route[] => {
    const decorated = callsOf(text, ROUTE)
    if (decorated.length > 0)
      return decorated.flatMap((call) => {
        const path = joinPath(above, templatePath(textIn(text, argumentOf(call, 'rule', 0)) ?? ''))
        return (methodsOf(text, call) ?? ['GET']).map((root) => ({ root, path, by: [name] }))
      })
    const root = VERBS.get(name)
    const [, ...params] = callsOf(text, DEFINITION)[0]?.args ?? []
    const needed = params.flatMap((param) => /^\w+(?=\s*(?::[^=]*)?$)/.exec(param)?.[0] ?? [])
    const below = needed.map((param) => `:${param}`).filter((param) => !above.split('/').includes(param))
    return root ? [{ root, path: joinPath(above, ...below), by: [name] }] : []
  })
}
