/*
 * Turns the services of a Moleculer program into the routes of its gateways. It first reads what
 * the files named `*.service.ts` or `*.service.js` export, then picks the services that mix in
 * `moleculer-web` and walks their `settings.routes`. A gateway route leads to actions in two ways:
 * its `aliases` name them directly, and `autoAliases: true` collects the `rest` values of the
 * services' actions, with those from mixins. Both ways end in the same helper, which splits a text
 * like `GET /orders` into a method and a path before it adds the route.
 */
import { posix } from 'node:path'
import { quoted } from '../../contract.ts'
import type { Call, Interpreter } from '../../program/language.ts'
import {
  ClassValue,
  FunctionValue,
  itemsIn,
  Library,
  type PathText,
  recordOf,
  Thing,
  type Value,
} from '../../program/values.ts'
import { decoratorsOf, fieldOf } from './decorators.ts'
import { exportedSettings } from './settings.ts'

const SERVICE = /\.service\.[jt]s$/

/** `'REST orders': 'orders'` */
const RESOURCE = [
  ['GET', ''],
  ['GET', '/:id'],
  ['POST', ''],
  ['PUT', '/:id'],
  ['PATCH', '/:id'],
  ['DELETE', '/:id'],
] as const
/** The actions of services with a database. The newer library distinguishes updates. */
const DATABASE = { list: 'GET /', get: 'GET /:id', create: 'POST /', update: 'PUT /:id', remove: 'DELETE /:id' }
/**
 * The keys must equal what `libraryOf` returns. The values have the form of an action's own
 * `rest`, so they are later split by the same pattern.
 */
const INHERITED: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  'moleculer-db': DATABASE,
  '@moleculer/database': { ...DATABASE, update: 'PATCH /:id', replace: 'PUT /:id' },
}

interface Action {
  value: Value
  /** Its route. */
  rest: Value | undefined
  /** Set if the service has it from a mixin. */
  isInherited?: true
}

/** Adds the routes of Moleculer's gateways, which lead to the actions of services. */
export function addMoleculerRoutes(run: Interpreter, files: Iterable<string>, moduleAt: (file: string) => Value): void {
  // The name is tested first, so the module of any other file isn't requested. Exports that don't
  // evaluate to an object are dropped here.
  const services = Array.from(files).flatMap((file) => {
    const found = SERVICE.test(file) && run.limited(() => serviceIn(run, exportedSettings(run, moduleAt(file))))
    return found instanceof Thing ? [{ file, service: found }] : []
  })
  // Follows a chain of names: `field(service, 'settings', 'rest')` reads `settings`, then `rest`
  // of the result.
  const field = (value: Value | undefined, ...names: readonly string[]) =>
    names.reduce((found, name) => fieldOf(run, found, name), value)
  const fields = (value: Value | undefined) => {
    const found = value === undefined ? null : run.force(value)
    return found instanceof Thing ? [...found.fields] : []
  }
  const itemsOf = (value: Value | undefined) => itemsIn(run.force(value ?? null)).map((each) => run.force(each))
  const mixinsOf = (service: Value) => itemsOf(field(service, 'mixins'))
  // Cuts the name at its first dot, so that a member of a package counts as the package. The empty
  // text for other values matches no key of `INHERITED`.
  const libraryOf = (value: Value) => {
    const found = value instanceof Thing ? value.type : value
    return found instanceof Library ? found.name.replace(/\..*/, '') : ''
  }
  // Later entries replace earlier ones: a later mixin wins over an earlier one, and the service's
  // own actions win over both. `levels` ends the recursion for mixins that contain each other; at
  // 0, a mixin still gives its own actions.
  const actionsOf = (service: Value, levels = 5): Map<string, Action> => {
    const all = new Map<string, Action>()
    for (const mixin of levels > 0 ? mixinsOf(service) : []) {
      // `rest: false` in the first argument of the call that made the mixin drops the library's
      // routes. A missing option becomes null, which isn't false, so the routes stay.
      const options = mixin instanceof Thing ? mixin.madeBy?.given[0]?.value : undefined
      const isServed = run.force(fieldOf(run, options, 'rest') ?? null) !== false
      for (const [name, rest] of Object.entries((isServed && INHERITED[libraryOf(mixin)]) || {}))
        all.set(name, { value: mixin, rest, isInherited: true })
      for (const [name, action] of actionsOf(mixin, levels - 1)) all.set(name, { ...action, isInherited: true })
    }
    for (const [name, value] of fields(field(service, 'actions'))) {
      // An action that replaces an inherited one without a `rest` keeps the inherited route, but
      // not the mark `isInherited`, so it is reported at its own place.
      const own = field(value, 'rest')
      // `replace: { rest: null }` removes an inherited route.
      all.set(name, { value, rest: own === undefined ? all.get(name)?.rest : own })
    }
    return all
  }
  const add = (path: PathText, value: Value | undefined, place: Call) => {
    // `GET /orders` gives one route, `/orders` alone gets the method ALL, and `REST /orders` gives
    // the six rows of `RESOURCE`. A value without a known text adds nothing.
    const text = run.textOf(value)
    if (typeof text !== 'string') return
    const [, method = 'ALL', own = ''] = /^(?:([A-Z]+)\s+)?(.*)$/.exec(text) ?? []
    for (const [root, below] of method === 'REST' ? RESOURCE : ([[method, '']] as const))
      run.addRoute(new Thing('gateway'), [root], run.join([path, '/', own, below]), undefined, place)
  }
  const placeOf = (value: Value, file: string): Call => {
    const found = run.force(value)
    const origin = found instanceof Thing || found instanceof FunctionValue ? found.origin : undefined
    // Without an origin, the place is the start of the file, as an empty range.
    return origin ?? { file, code: { is: 'other', parts: [], from: 0, to: 0 } }
  }
  /** Adds the actions that name their route: `list: { rest: 'GET /' }` */
  const addActions = (path: PathText, gateway: string, allowed: readonly Value[]) => {
    // The gateway lies in its own folder and so counts as near itself. Only a second service there
    // limits the search to that folder; otherwise the services of the whole program are used.
    const near = services.filter(({ file }) => file.startsWith(posix.dirname(gateway)))
    for (const { file, service } of near.length > 1 ? near : services) {
      const [name, version] = [field(service, 'name'), field(service, 'version')].map((each) => run.textOf(each))
      const folder = typeof name === 'string' ? name.replaceAll('.', '/') : name
      const prefix = run.textOf(field(service, 'settings', 'rest'))
      // A text in `settings.rest` replaces both version and name. Otherwise the version `2` and
      // the name `shop.orders` give `v2/shop/orders`, while the whitelist below compares
      // `v2.shop.orders` with its dots.
      const start =
        typeof prefix === 'string' ? prefix : run.join([version ? run.join(['v', version]) : '', '/', folder ?? ''])
      const fullName = `${typeof version === 'string' ? `v${version}.` : ''}${name}`
      for (const [action, { value, rest, isInherited }] of actionsOf(service)) {
        const visibility = run.force(field(value, 'visibility') ?? 'published')
        // A list that starts with null lets any name pass, but an empty list lets none pass.
        const isAllowed = allowed[0] === null || allowed.some((each) => fits(each, `${fullName}.${action}`))
        if (visibility !== 'published' || !isAllowed) continue
        // Brings `{ method: 'POST', path: '/pay' }` into the form `POST /pay`, which `add` can
        // split. A missing method becomes ALL and a missing path `/`.
        const described = run.join([field(rest, 'method') ?? 'ALL', ' ', field(rest, 'path') ?? '/'])
        const isDescribed = field(rest, 'path') !== undefined || field(rest, 'method') !== undefined
        add(
          run.join([path, '/', start]),
          isDescribed ? described : rest,
          (isInherited && rowOf(service, 'mixins')) || placeOf(value, file),
        )
      }
    }
  }
  for (const { file, service } of services) {
    // Looks at the service's direct mixins, not at mixins of mixins.
    if (!mixinsOf(service).some((mixin) => libraryOf(mixin) === 'moleculer-web')) continue
    const outer = field(service, 'settings', 'path') ?? ''
    for (const route of itemsOf(field(service, 'settings', 'routes')))
      run.limited(() => {
        const path = run.join([outer, '/', field(route, 'path') ?? ''])
        const aliases = run.force(field(route, 'aliases') ?? null)
        for (const [alias, action] of fields(aliases)) add(path, alias, rowOf(aliases, alias) ?? placeOf(action, file))
        if (run.force(field(route, 'autoAliases') ?? null) === true)
          addActions(path, file, itemsOf(field(route, 'whitelist')))
      })
  }
}

/** Returns the place of a row in an object. */
function rowOf(on: Value, name: string): Call | undefined {
  // Needs an object that was written as a literal and a constant key. For anything else the result
  // is undefined, and the callers fall back to `placeOf`.
  const { file, code } = (on instanceof Thing && on.origin) || {}
  const entry = code?.is === 'record' && code.entries.find(({ key }) => key?.is === 'constant' && key.value === name)
  return file !== undefined && entry
    ? { file, code: { is: 'other', parts: [], from: entry.from, to: entry.to } }
    : undefined
}

/** Returns the description of a service, which a class may have in decorators: `@Service({ … })`, `@Action({ … })`. */
function serviceIn(run: Interpreter, exported: Value): Value {
  if (!(exported instanceof ClassValue)) return exported
  const { code, scope } = exported
  const [service] = decoratorsOf(run, code.decorators, scope, /^Service$/)
  const described = run.force(service?.value() ?? null)
  if (!(described instanceof Thing)) return exported
  const common = run.force(described.fields.get('actions') ?? null)
  const actions = code.methods.flatMap((method) =>
    decoratorsOf(run, method.decorators, scope, /^Action$/).map(
      ({ value }) => [method.name, run.force(value() ?? null)] as const,
    ),
  )
  const all = recordOf([...(common instanceof Thing ? common.fields : []), ...actions])
  const found = recordOf([...described.fields, ['actions', all]])
  // `rowOf` finds the row `mixins` through the origin, which the new record wouldn't have by
  // itself.
  if (described.origin) found.origin = described.origin
  return found
}

/** Whether the name of an action fits a pattern like `v1.orders.*`. */
const fits = (pattern: Value, action: string): boolean =>
  typeof pattern !== 'string' ||
  new RegExp(`^${quoted(pattern).replace(/(?:\\\*)+/g, (stars) => (stars.length > 2 ? '.*' : '[^.]*'))}$`).test(action)
