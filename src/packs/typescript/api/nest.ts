import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { codeOf, partsBetween } from '../../shared/code.ts'
import { joinPath } from '../../shared/http.ts'
import { lineCounter } from '../../shared/line-counter.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { pathIn } from '../../shared/path-values.ts'
import { nest as example } from '../examples/servers.ts'
import { moduleMounts } from './nest-modules.ts'
import { partsOf, prefixIn, propertiesOf } from './routers.ts'

// `@Get()`, `@common.Get()`
const DECORATOR = /^[ \t]*@(?:\w+\.)?(\w+)\(/gm
// Other frameworks have decorators of this shape, too: `@controller('/orders')` and `@httpGet('/')`, or `@Route('orders')`
const CONTROLLER = /^(?:\w*Controller|Route|Prefix)$/i
const ROUTE = /^(?:http)?(get|post|put|patch|delete|del|all|head|options)$/i
// `@HTTPMethod({ method: HTTPMethodEnum.GET, path: '/orders' })`
const DESCRIBED_METHOD = /^HTTPMethod$/
const METHOD_OPTION = /\bmethod:\s*[\w.]*?['"`]?(get|post|put|patch|delete|head|options)\b/i
const CONTROLS = /@(?:\w+\.)?(?:\w*[cC]ontroller|Route)\(|\bclass\s+\w+Controller(?:Base)?\b/
const OPERATION = /^(?:Query|Mutation|Subscription)$/
// `@Query('orders')`, `@Query(() => [Order], { name: 'orders' })`
const OPERATION_NAME = /(?:^|\bname:\s*)['"`](\w+)['"`]/
const METHOD = /\s*(?:@[\w.]+\s+)*(?:(?:public|async)\s+)*([\w$]+)\s*\(/y

function entries(text: string): EntryDefinition[] {
  const resolves = text.includes('@Resolver(')
  if (!resolves && !CONTROLS.test(text)) return []
  return [...routes(text), ...(resolves ? operations(text) : [])].sort((a, b) => a.line - b.line)
}

interface Decorator {
  name: string
  args: readonly string[]
  line: number
  /** The position after it. */
  end: number
  /** Decorators of the same class or method have the same number. */
  group: number
}

function decoratorsIn(text: string): Decorator[] {
  const code = codeOf(text, 'script')
  const lineOf = lineCounter(text)
  let [group, last] = [0, 0]
  return Array.from(code.bare.matchAll(DECORATOR), ({ 0: start, 1: name = '', index }) => {
    if (code.bare.slice(last, index).trim()) group++
    const open = index + start.length - 1
    last = (code.pair.get(open) ?? open) + 1
    return { name, args: partsBetween(code, open + 1, last - 1), line: lineOf(open), end: last, group }
  })
}

const CLASS =
  /^[ \t]*(?:export\s+)?(?:default\s+)?(?:abstract\s+)?class\s+(\w+)(?:\s*(?:<[^{}()]{0,200}>)?\s+extends\s+(\w+))?/gm

function classesIn(text: string): { name: string; base?: string; line: number }[] {
  const lineOf = lineCounter(text)
  return Array.from(codeOf(text, 'script').bare.matchAll(CLASS), ({ 1: name = '', 2: base, index }) => ({
    name,
    base,
    line: lineOf(index),
  }))
}

function routes(text: string): EntryDefinition[] {
  const all = decoratorsIn(text)
  const controllers = all.filter(({ name }) => CONTROLLER.test(name))
  const classes = classesIn(text)
  return all.flatMap(({ name, args: [given = ''], line, group }) => {
    const [, method] = (DESCRIBED_METHOD.test(name) ? METHOD_OPTION.exec(given) : ROUTE.exec(name)) ?? []
    if (!method) return []
    const path = given.startsWith('{') ? pathOption(given) : given
    const { bases, version: common } = controllerOf(text, controllerArgument(controllers, line))
    const own = all.find((each) => each.name === 'Version' && each.group === group)
    const version = own ? versionIn(own.args[0]) : common
    const on = classes.findLast((each) => each.line <= line)?.name
    const route = {
      api: 'http',
      root: method.toUpperCase().replace(/^DEL$/, 'DELETE'),
      line,
      ...(version !== undefined && { version }),
      ...(on && { on }),
    } as const
    return bases.flatMap((base) => pathsIn(text, path).map((each) => ({ ...route, field: joinPath(base, each) })))
  })
}

/** Returns the first argument of a method's controller, if it has one. */
function controllerArgument(controllers: readonly Decorator[], line: number): string | undefined {
  const last = controllers.findLast((each) => each.line < line)
  // A class may also have decorators for its documentation, such as `@ApiExcludeController()`.
  const ofClass = controllers.filter(({ group }) => group === last?.group)
  return (ofClass.find(({ name }) => /^controller$/i.test(name)) ?? last)?.args[0]
}

function controllerOf(text: string, given = ''): { bases: string[]; version?: string } {
  if (!given.startsWith('{')) return { bases: pathsIn(text, given) }
  const [, version] = /\bversion:\s*([^,}]*)/.exec(given) ?? []
  return { bases: pathsIn(text, pathOption(given)), ...(version && { version: versionIn(version) }) }
}

const pathOption = (options: string) => /\b(?:path|url|route):\s*(\[[^\]]*\]|[^,}]*)/.exec(options)?.[1]?.trim()

/** Returns '' if there is none. */
const versionIn = (given = '') => /['"`]([\w.]+)['"`]/.exec(given)?.[1] ?? ''

/** Returns an empty path if there is none. */
function pathsIn(text: string, given = ''): string[] {
  const list = given.startsWith('[') ? given.slice(1, -1).split(',') : [given]
  return list.map((each) => (pathIn(text, each.trim()) ?? '').replace(/\{(\w+)\}/g, ':$1'))
}

/** Only for resolvers: in a controller, `@Query()` decorates a parameter. */
function operations(text: string): EntryDefinition[] {
  const { bare } = codeOf(text, 'script')
  const all = decoratorsIn(text)
  const ends = new Map(all.map(({ group, end }) => [group, end]))
  return all.flatMap(({ name, args, line, group }): EntryDefinition[] => {
    if (!OPERATION.test(name)) return []
    METHOD.lastIndex = ends.get(group) ?? 0
    const [, method] = METHOD.exec(bare) ?? []
    const [field = method] = args.flatMap((arg) => OPERATION_NAME.exec(arg)?.[1] ?? [])
    return method && field ? [{ api: 'graphql', root: name, field, line }] : []
  })
}

/** Reads `@ChildControllers([new Orders()])`, whose paths are below that of the class. */
function childMounts(text: string): MountPrefix[] {
  if (!text.includes('@ChildControllers(')) return []
  const all = decoratorsIn(text)
  const classes = classesIn(text)
  return all.flatMap(({ name, args: [children = ''], line, group }) => {
    if (name !== 'ChildControllers') return []
    const on = classes.find((each) => each.line >= line)?.name
    const [path] = all.find((each) => each.group === group && CONTROLLER.test(each.name))?.args ?? []
    return Array.from(children.matchAll(/\bnew\s+(\w+)/g), ([, child]) => ({
      prefix: prefixIn(text, path) ?? '',
      name: child,
      on,
    }))
  })
}

/** A controller also has the routes of the class that it extends. */
function inheritedMounts(text: string): MountPrefix[] {
  if (!text.includes('Controller extends ')) return []
  const controllers = decoratorsIn(text).filter(({ name }) => CONTROLLER.test(name))
  return classesIn(text).flatMap(({ name: on, base, line }) =>
    base && controllers.some((each) => each.line <= line)
      ? controllerOf(text, controllerArgument(controllers, line + 1)).bases.map(
          (prefix): MountPrefix => ({ prefix, name: base, on, isCopy: true }),
        )
      : [],
  )
}

const VERSIONS_ELSEWHERE = /VersioningType\.(?!URI)/
const QUOTED = /['"`]([^'"`\n]*)['"`]/g

// `createExpressServer({ routePrefix: '/api', controllers })`, `new InversifyExpressServer(orders, null, { rootPath: '/api' })`
const WITH_PREFIX =
  /\b(?:(?:create|use)(?:Express|Koa)Server|InversifyExpressServer)\([\s\S]{0,1000}?\b(?:routePrefix|rootPath):\s*([^,}\n]+)/

// Midway: `koa: { port: 7001, globalPrefix: '/v1' }`
const PREFIX_SETTING = /\b(?:koa|express|egg|webFramework):\s*\{[^{}]*?\bglobalPrefix:\s*([^,}\n]+)/
// Ts.ED: `mount: { '/rest': [OrdersController], '/': [...Object.values(pages)] }`
const MOUNTED = /\bmount:\s*(?=\{)/

function controllersAt(text: string): MountPrefix[] {
  const start = text.includes('@tsed/') && MOUNTED.exec(text)
  if (!start) return []
  const open = start.index + start[0].length
  const table = text.slice(open, (codeOf(text, 'script').pair.get(open) ?? open) + 1)
  return Object.entries(propertiesOf(table)).flatMap(([path, list = '']): MountPrefix[] => {
    const prefix = prefixIn(text, path) ?? ''
    const names = partsOf(list).filter((name) => /^\w+$/.test(name))
    // Whole folders are rarely below several paths.
    return names.length > 0 || joinPath(prefix) === '/'
      ? names.map((name) => ({ prefix, name }))
      : [{ prefix, everywhere: {} }]
  })
}

/** All paths of a program begin with its prefix, followed by the version of the controller. */
function programMounts(text: string): MountPrefix[] {
  const [, given] = WITH_PREFIX.exec(text) ?? PREFIX_SETTING.exec(text) ?? []
  if (given) return [{ prefix: prefixIn(text, given.trim()) ?? '', everywhere: {} }]
  if (!/setGlobalPrefix|enableVersioning/.test(text)) return []
  const calls = methodCalls(text)
  const argumentsOf = (method: string) => calls.find((call) => call.method === method)?.args
  const [prefix, options = ''] = argumentsOf('setGlobalPrefix') ?? []
  const [versioning = ''] = argumentsOf('enableVersioning') ?? ['VersioningType.None']
  if (!prefix && VERSIONS_ELSEWHERE.test(versioning)) return []
  const except = Array.from(/\bexclude:\s*\[([^\]]*)/.exec(options)?.[1]?.matchAll(QUOTED) ?? [], ([, path = '']) =>
    joinPath(path),
  )
  // The start may only be known at run time.
  const version = /\bprefix:\s*['"`](?:\$\{[^}]*\})?([^'"`]*)/.exec(versioning)?.[1] ?? 'v'
  const defaultVersion = versionIn(/\bdefaultVersion:([^,}]*)/.exec(versioning)?.[1])
  const everywhere = { except, ...(!VERSIONS_ELSEWHERE.test(versioning) && { version, defaultVersion }) }
  return [{ prefix: prefixIn(text, prefix) ?? '', everywhere }]
}

export const nest: Pack = {
  id: 'typescript/api/nest',
  name: 'NestJS',
  libraries: { '@nestjs/core': ['NestJS', 'framework'] },
  // Services and modules import the framework, too.
  roles: [{ layer: 'entry', registers: /@(?:\w+\.)?(?:\w*[cC]ontroller|Resolver|WebSocketGateway)\(/ }],
  entries,
  mounts: {
    ere: '(routePrefix|rootPath|globalPrefix|mount):|(setGlobalPrefix|enableVersioning|RouterModule\\.register|ChildControllers)\\(|controllers:|: Routes =|Controller extends ',
    find: (text) => [
      ...programMounts(text),
      ...controllersAt(text),
      ...moduleMounts(text),
      ...childMounts(text),
      ...inheritedMounts(text),
    ],
  },
  example: { api: [example] },
}
