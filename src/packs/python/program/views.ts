import { firstFound } from '../../../../common/first-found.ts'
import type { Part } from '../../contract.ts'
import type { Expression, FunctionCode } from '../../program/code.ts'
import type { Given, Interpreter } from '../../program/language.ts'
import { lineStarts } from '../../program/lines.ts'
import { ClassValue, Library, Thing, type Value } from '../../program/values.ts'
import { joinPath } from '../../shared/http.ts'
import { memberName } from '../../shared/member-name.ts'
import { nameOf, textFrom, textsIn, valueGiven } from './arguments.ts'
import { patternPath, templatePath } from './paths.ts'
import { pathsOfRouter, type RouterPath, usualPaths } from './router-paths.ts'
import { usualMethods } from './usual-methods.ts'

/** A class that handles requests: a view set on a router, one with a method for each HTTP method, … */
export interface View {
  type: ClassValue
  kind: 'on router' | 'itself' | 'by name' | readonly (readonly [method: string, name: string])[]
  /** The only HTTP methods that it accepts here. */
  allowed?: readonly string[]
  /** The class of the router, if the application declares it. */
  router?: ClassValue
}

/** A route of a class, below the path of the class. `parts` are the lines that affect it. */
export interface ViewRoute {
  root: string
  path: string
  parts: readonly Part[]
  /** The parameters of the method that handles it, if it accepts no others. */
  params?: PathParameters
}

interface PathParameters {
  needed: readonly string[]
  optional: readonly string[]
}

interface Action {
  name: string
  root: string
  /** Matches the base classes that provide the action. */
  base: RegExp
  /** The other methods that the action calls. */
  calls?: readonly string[]
  /** For a single row instead of all. */
  one?: true
}

const ACTIONS: readonly Action[] = [
  { name: 'list', root: 'GET', base: /List(?:Model|Create|API)|(?:ReadOnlyModel|Document)ViewSet/ },
  { name: 'create', root: 'POST', base: /Create(?:Model|API)/, calls: ['perform_create'] },
  {
    name: 'retrieve',
    root: 'GET',
    base: /Retrieve(?:Model|Update|Destroy|API)|(?:ReadOnlyModel|Document)ViewSet/,
    one: true,
  },
  { name: 'update', root: 'PUT', base: /(?<!Bulk)Update(?:Model|Destroy|API)/, calls: ['perform_update'], one: true },
  {
    name: 'partial_update',
    root: 'PATCH',
    base: /(?<!Bulk)Update(?:Model|Destroy|API)/,
    calls: ['update', 'perform_update'],
    one: true,
  },
  { name: 'destroy', root: 'DELETE', base: /(?<!Bulk)Destroy(?:Model|API)/, calls: ['perform_destroy'], one: true },
]
/** The actions for several rows at once, in classes of djangorestframework-bulk. */
const BULK_ACTIONS: readonly Action[] = [
  { name: 'bulk_update', root: 'PUT', base: /\bBulk(?:Update)?Model/, calls: ['perform_bulk_update'] },
  {
    name: 'partial_bulk_update',
    root: 'PATCH',
    base: /\bBulk(?:Update)?Model/,
    calls: ['bulk_update', 'perform_bulk_update'],
  },
  { name: 'bulk_destroy', root: 'DELETE', base: /\bBulk(?:Destroy)?Model/, calls: ['perform_bulk_destroy'] },
]
/** The methods that select the rows for an action. Creating a row needs none. */
const ROWS = ['get_queryset', 'filter_queryset', 'paginate_queryset']
const ROW = ['get_object', 'get_queryset', 'filter_queryset']
const methodsFor = ({ name, root, calls = [], one }: Action) => [
  name,
  ...calls,
  ...(root === 'POST' ? [] : one ? ROW : ROWS),
]
const READS_ROWS = /\b(?:get_queryset|filter_queryset|get_object|self\.queryset)\b/

// The framework calls these methods for every route. Others only matter to the routes that call them.
const FOR_ALL =
  /^(?:get_(?:serializer\w*|permissions|authenticators|throttles|parsers|renderers|context\w*)|check_\w+|initial\w*|dispatch|setup|finalize_response|handle_exception)$/

// Classes such as `FCMDeviceViewSet` extend `ModelViewSet` in their libraries.
const ALL_ACTIONS = /(?<!ReadOnly)ModelViewSet\b|\b(?:APNS|FCM|GCM|WebPush|WNS)Device(?:Authorized)?ViewSet\b/
/** The methods that a class for WebSockets may have. */
const MESSAGES = ['open', 'on_connect', 'on_message', 'on_receive', 'on_close', 'on_disconnect']
const VERBS = ['get', 'post', 'put', 'patch', 'delete']

/** Includes the decorators. */
interface Method extends Part {
  name: string
  text: string
  code: FunctionCode
  owner: ClassValue
}

interface Answer extends Pick<ViewRoute, 'root' | 'path'> {
  /** The names of the methods that answer, in the class or in a library. */
  by: readonly string[]
  params?: PathParameters | undefined
}

/** Returns a class, followed by those that it extends, and the names of its bases in libraries. */
export function familyOf(type: ClassValue): { family: readonly ClassValue[]; bases: string } {
  const family = new Map([[type.code, type]])
  const names: string[] = []
  for (const { code, bases } of family.values()) {
    for (const [index, base] of bases().entries()) {
      if (base instanceof ClassValue) family.set(base.code, base)
      else if (base instanceof Library) names.push(base.name.replace(/.*\./, ''))
      else names.push(nameOf(code.bases[index]))
    }
  }
  return { family: [...family.values()], bases: names.join() }
}

/** Returns the name of the parameter with which a view set selects a row. */
export function lookupOf(run: Interpreter, type: ClassValue): string {
  const { family } = familyOf(type)
  const found = firstFound(['lookup_url_kwarg', 'lookup_field'], (name) =>
    firstFound(family, (each) => textFrom(run, each.ownValue(name))),
  )
  return typeof found === 'string' ? found : 'pk'
}

/** Finds the routes of classes, below their paths. */
export class Views {
  readonly #run: Interpreter
  readonly #textOf: (file: string) => string
  /** By the code of the class. */
  readonly #methods = new Map<object, readonly Method[]>()
  constructor(run: Interpreter, textOf: (file: string) => string) {
    this.#run = run
    this.#textOf = textOf
  }

  routesOf({ type, kind, allowed: given, router }: View): ViewRoute[] {
    const { family, bases } = familyOf(type)
    const own = textsIn(
      this.#run,
      firstFound(family, (each) => each.ownValue('http_method_names')),
    )
    const allowed = given ?? (own.length > 0 ? own.map((name) => name.toUpperCase()) : undefined)
    const usual = kind === 'itself' ? usualMethods(bases, this.#textOf(type.scope.file)) : []
    if (usual.length > 1) {
      // Such a view is a single route, because its methods work together.
      const root = usual.filter((method) => !allowed || allowed.includes(method)).join('/') || 'ALL'
      return [{ root, path: '', parts: family.map((each) => this.#partOf(each, each.code)) }]
    }
    const methods = family.flatMap((each) => this.#methodsOf(each))
    const getsParameters = !family.some((each) => each.bases().some(isAiohttpView)) && !methods.some(removesParameters)
    const answers = this.#answersOf(family, methods, { kind, bases, usual, router })
      .filter(({ root }) => !allowed || allowed.includes(root))
      .filter(({ root, path }, at, all) => all.findIndex((each) => each.root === root && each.path === path) === at)
    const actions = new Set(answers.flatMap(({ by }) => by[0] ?? []))
    const common: ClassPart[] = [
      ...family
        .flatMap((each) => this.#besides(each, methods))
        .flatMap((part) => this.#partsByAction(part, actions))
        .filter((part) => this.#hasCode(part)),
      ...methods.filter(({ name }) => FOR_ALL.test(name)),
    ]
    return answers.map(({ root, path, by, params }) => {
      const behind = methodsBehind(by, methods)
      // `get` may call `list`.
      const isFor = (action: string) => action === by[0] || (by[0] === 'get' && by.includes(action))
      const selectsRows = by.includes('get_queryset') || behind.some(({ text }) => READS_ROWS.test(text))
      const shared = common.filter(({ action, selects }) => (selects ? selectsRows : !action || isFor(action)))
      const parts = [...behind, ...shared].map(({ file, start, end }) => ({ file, start, end }))
      return { root, path, parts, ...(params && getsParameters && { params }) }
    })
  }

  #partOf({ scope: { file } }: ClassValue, { from, to, decorators }: ClassValue['code'] | FunctionCode): Part {
    const lineAt = lineStarts(this.#textOf(file))
    return { file, start: lineAt(decorators?.[0]?.from ?? from), end: lineAt(to) + 1 }
  }

  #hasCode({ file, start, end }: Part): boolean {
    const text = this.#textOf(file)
    const { from } = lineStarts(text)
    return /\S/.test(text.slice(from(start), from(end)))
  }

  #methodsOf(owner: ClassValue): readonly Method[] {
    const known = this.#methods.get(owner.code)
    if (known) return known
    const text = this.#textOf(owner.scope.file)
    const methods = owner.code.methods.map((code) => ({
      ...this.#partOf(owner, code),
      name: code.name,
      text: text.slice(code.from, code.to),
      code,
      owner,
    }))
    this.#methods.set(owner.code, methods)
    return methods
  }

  #answersOf(
    family: readonly ClassValue[],
    methods: readonly Method[],
    { kind, bases, usual, router }: Pick<View, 'kind' | 'router'> & { bases: string; usual: readonly string[] },
  ): Answer[] {
    if (kind === 'on router') {
      const row = `:${lookupOf(this.#run, family[0]!)}`
      const own = router && pathsOfRouter(this.#run, familyOf(router).family, row)
      const paths = own ?? usualPaths(row)
      const has = (name: string) => methods.some((method) => method.name === name)
      const names = `${bases},${family.map(({ code }) => code.name).join()}`
      const answered = paths.flatMap(({ path, actions }) =>
        actions.flatMap(([root, name]): Answer[] => {
          const action = ACTIONS.find((each) => each.name === name)
          const bulk = BULK_ACTIONS.find((each) => each.name === name)
          const isInherited = action ? ALL_ACTIONS.test(bases) || action.base.test(bases) : bulk?.base.test(names)
          // Only bulk routers add the actions for several rows.
          const isThere = isInherited || (has(name) && (own || action))
          const known = action ?? bulk
          return isThere ? [{ root, path, by: known ? methodsFor(known) : [name] }] : []
        }),
      )
      const below = new Set(answered.map(({ path }) => path))
      return [
        ...answered,
        // `def delete(self, request)` also answers at the paths of the actions.
        ...VERBS.filter(has).flatMap((verb) =>
          Array.from(below, (path) => ({ root: verb.toUpperCase(), path, by: [verb] })),
        ),
        ...methods.flatMap((method) => this.#decoratedActions(method, paths, methods)),
      ]
    }
    if (kind === 'by name') return /\bFlaskView\b/.test(bases) ? this.#answersByName(family, methods) : []
    const byVerb = (verb: string): Answer[] => {
      const root = verb.toUpperCase()
      const actions = ACTIONS.filter((action) => action.root === root)
      // `on_get` in Falcon
      const own = methods.find(({ name }) => name === verb || name === `on_${verb}`)
      const isThere = own || actions.some(({ base }) => base.test(bases)) || usual.includes(root)
      // `super().post()` in a library may call any other method, such as `form_valid`.
      const isInherited =
        !!own && own.text.includes(`super().${own.name}(`) && !actions.some(({ base }) => base.test(bases))
      const hooks = methods.flatMap(({ name }) => (isInherited && isHookOf(root, name) ? name : []))
      const by = [own?.name ?? verb, ...actions.flatMap(methodsFor), ...hooks]
      return isThere
        ? [{ root, path: '', by, params: own && acceptsAny(own.code) ? undefined : own && pathParameters(own.code) }]
        : []
    }
    if (kind !== 'itself')
      return kind.flatMap(([verb, name]) => {
        if (VERBS.includes(name)) return byVerb(name)
        const action = ACTIONS.find((each) => each.name === name)
        return [{ root: verb.toUpperCase(), path: '', by: action ? methodsFor(action) : [name] }]
      })
    const found = VERBS.flatMap(byVerb)
    return found.length === 0 && /Web[sS]ocket/.test(bases) ? [{ root: 'WS', path: '', by: MESSAGES }] : found
  }

  /** Returns the arguments of the decorators with one of these names. */
  #decoratorsOf({ code, owner }: Method, names: RegExp): { name: string; given: Given[] }[] {
    return (code.decorators ?? []).flatMap((decorator) => {
      const written = decorator.is === 'call' ? decorator.callee : decorator
      // `from rest_framework.decorators import action as drf_action`
      const imported = written.is === 'name' ? owner.scope.get(written.name) : undefined
      const name = imported instanceof Library ? memberName(imported.name) : nameOf(decorator)
      if (!names.test(name)) return []
      const all = decorator.is === 'call' ? decorator.given : []
      const given = all.map(
        (each): Given => ({
          value: this.#run.evaluate(each.value, owner.scope),
          code: each.value,
          ...(each.name !== undefined && { name: each.name }),
        }),
      )
      return [{ name, given }]
    })
  }

  /** Finds methods with `@action(detail=True, methods=['post'])`. Older versions have a decorator for each kind. */
  #decoratedActions(method: Method, paths: readonly RouterPath[], methods: readonly Method[]): Answer[] {
    // Without the decorator, a method that overrides an action isn't one.
    if (methods.find(({ name }) => name === method.name) !== method) return []
    return this.#decoratorsOf(method, /^(?:action|detail_route|list_route)$/).flatMap(({ name, given }) => {
      const written = textFrom(this.#run, valueGiven(this.#run, given, 'url_path'))
      const path = patternPath(typeof written === 'string' ? written : method.name)
      const isOfRow = name === 'detail_route' || valueGiven(this.#run, given, 'detail', 1) === true
      const roots = textsIn(this.#run, valueGiven(this.#run, given, 'methods', 0))
      const answersOf = (root: string, by: Method): Answer[] =>
        paths.flatMap((each) =>
          each.isForDecorated && each.isOfRow === isOfRow
            ? { root: root.toUpperCase(), path: each.path.replace(/\{\w+\}/, () => path), by: [by.name] }
            : [],
        )
      // `@notes.mapping.delete` above another method
      const others = methods.flatMap((other) =>
        (other.code.decorators ?? []).flatMap((decorator) =>
          decorator.is === 'member' && isMappingOf(decorator.of, method.name) ? answersOf(decorator.name, other) : [],
        ),
      )
      return [...(roots.length > 0 ? roots : ['GET']).flatMap((root) => answersOf(root, method)), ...others]
    })
  }

  /** Finds the routes of Flask-Classful, whose methods are named after them. Others have a decorator. */
  #answersByName(family: readonly ClassValue[], methods: readonly Method[]): Answer[] {
    const written = (name: string) => {
      const text = textFrom(
        this.#run,
        firstFound(family, (each) => each.ownValue(name)),
      )
      return typeof text === 'string' ? text : undefined
    }
    const base = written('route_base') ?? family[0]!.code.name.replace(/View$/, '').toLowerCase()
    const above = joinPath(templatePath(written('route_prefix') ?? ''), templatePath(base))
    const own = methods.filter(({ name }, at) => methods.findIndex((each) => each.name === name) === at)
    return own.flatMap((method): Answer[] => {
      const decorated = this.#decoratorsOf(method, /^route$/)
      if (decorated.length > 0)
        return decorated.flatMap(({ given }) => {
          const text = textFrom(this.#run, valueGiven(this.#run, given, 'rule', 0))
          const path = joinPath(above, templatePath(typeof text === 'string' ? text : ''))
          const roots = textsIn(this.#run, valueGiven(this.#run, given, 'methods'))
          return (roots.length > 0 ? roots : ['GET']).map((root) => ({ root, path, by: [method.name] }))
        })
      const root = method.name === 'index' ? 'GET' : VERBS.includes(method.name) ? method.name.toUpperCase() : undefined
      const below = pathParameters(method.code, false)
        .needed.map((name) => `:${name}`)
        .filter((name) => !above.split('/').includes(name))
      return root ? [{ root, path: joinPath(above, ...below), by: [method.name] }] : []
    })
  }

  /** Returns the lines of a class outside of its methods, which affect all routes. */
  #besides(type: ClassValue, methods: readonly Method[]): Part[] {
    const whole = this.#partOf(type, type.code)
    const { file } = whole
    const own = methods.filter(({ owner }) => owner.code === type.code)
    const names = type.code.bases.map(nameOf).join()
    const text = this.#textOf(file)
    // A new one in the list of base classes adds a route, but doesn't affect the others.
    const last = type.code.bases.at(-1)
    const header = ACTION_MIXIN.test(names) && last ? lineStarts(text)(text.indexOf(':', last.to)) - whole.start + 1 : 0
    const starts = [whole.start + header, ...own.map(({ end }) => end)]
    const ends = [...own.map(({ start }) => start), whole.end]
    return starts.flatMap((start, at) => (start < ends[at]! ? { file, start, end: ends[at]! } : []))
  }

  /** Separates the lines that only affect some actions. */
  #partsByAction({ file, start, end }: Part, actions: ReadonlySet<string>): ClassPart[] {
    const text = this.#textOf(file)
    const { from } = lineStarts(text)
    const textAt = (line: number) => text.slice(from(line), from(line + 1) - 1)
    const parts: ClassPart[] = []
    let rest = start
    for (let line = start; line < end; line++) {
      const [, indent = '', pages, selects, key = ''] = OF_ACTION.exec(textAt(line)) ?? []
      if (!pages && !selects && !actions.has(key)) continue
      let last = line
      while (last + 1 < end && continues(textAt(last + 1), indent)) last++
      if (rest < line) parts.push({ file, start: rest, end: line })
      parts.push({ file, start: line, end: last + 1, ...(selects ? { selects: true } : { action: key || 'list' }) })
      line = last
      rest = last + 1
    }
    return rest < end ? [...parts, { file, start: rest, end }] : parts
  }
}

/** The methods of these classes read the parameters of the path from the request. Decorators may pass them to some. */
const isAiohttpView = (base: Value): boolean => base instanceof Library && /^aiohttp\.(?:\w+\.)*View$/.test(base.name)

/** Whether a method removes parameters of the path before those for HTTP methods get them. */
const removesParameters = ({ name, text }: Method): boolean =>
  name === 'dispatch' && /\bkwargs\.pop\(|\bdel kwargs\b/.test(text)

const isMappingOf = (code: Expression, name: string): boolean =>
  code.is === 'member' && code.name === 'mapping' && nameOf(code.of) === name

/** Whether a method that isn't one for an HTTP method may take part in a request. */
const isHookOf = (root: string, name: string): boolean =>
  !VERBS.includes(name) && (root === 'GET' ? /^(?:get|render)_(?!success)/.test(name) : !name.startsWith('__'))

/** Returns the methods of an answer. One that doesn't call the method that it overrides replaces all that this does. */
function methodsBehind([action = '', ...others]: readonly string[], methods: readonly Method[]): Method[] {
  const overrides = methods.filter(({ name }) => name === action)
  const last = overrides.findIndex(({ text }) => !/\bsuper\(/.test(text))
  const used = last === -1 ? overrides : overrides.slice(0, last + 1)
  const isCalled = (name: string) => used.some(({ text }) => text.includes(`.${name}(`))
  const readsRows = [...used, ...methods.filter(({ name }) => isCalled(name))].some(({ text }) => READS_ROWS.test(text))
  // `get` may call `list`, which then calls the others.
  const isWhole = last === -1 || ACTIONS.some(({ name }) => isCalled(name))
  const called = isWhole ? others : [...others, ...ROWS].filter(isCalled)
  const names = new Set([...called, ...(readsRows ? ROW : [])])
  return methods.filter((method) => used.includes(method) || names.has(method.name))
}

const acceptsAny = ({ parameters }: FunctionCode): boolean =>
  parameters.some(({ isRest, isNamedRest }) => isRest || isNamedRest)

/** Returns the parameters of the path. The first one may be the request. */
function pathParameters({ parameters }: FunctionCode, skipsRequest = true): PathParameters {
  const all = parameters.flatMap(({ to, otherwise, isRest, isNamedRest }) =>
    to.is === 'name' && !isRest && !isNamedRest ? [{ name: to.name, isOptional: !!otherwise }] : [],
  )
  const own = skipsRequest && /^_?(?:req(?:uest)?)?$/.test(all[0]?.name ?? '') ? all.slice(1) : all
  return {
    needed: own.flatMap(({ name, isOptional }) => (isOptional ? [] : name)),
    optional: own.flatMap(({ name, isOptional }) => (isOptional ? name : [])),
  }
}

const ACTION_MIXIN = /\b(?:List|Create|Retrieve|Update|Destroy)ModelMixin\b/

interface ClassPart extends Part {
  /** Set if it only affects this one. */
  action?: string
  /** Set if it only affects routes that select rows. */
  selects?: true
}

const SELECTS = 'queryset|filter\\w*|search_fields|ordering\\w*'
// `pagination_class = Pages`, or an entry of `scopes = {"list": "orders:read", "create": "orders:write"}`
const OF_ACTION = new RegExp(`^([ \\t]+)(?:(pagination_class)\\s*=|(${SELECTS})\\s*=|['"](\\w+)['"]\\s*:)`)

const continues = (line: string, indent: string) =>
  line.startsWith(indent) && /^[\s)\]}]/.test(line.slice(indent.length))

/** Returns the class that handles the requests of an object: `Orders(db)` in Falcon. */
export const typeOf = (value: Value): ClassValue | undefined =>
  value instanceof ClassValue
    ? value
    : value instanceof Thing && value.type instanceof ClassValue
      ? value.type
      : undefined
