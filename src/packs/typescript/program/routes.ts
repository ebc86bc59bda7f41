import { posix } from 'node:path'
import { keeping, once, oncePer } from '../../../../common/once.ts'
import { type FileList, quoted } from '../../contract.ts'
import type { ClassCode, FunctionCode, ModuleCode, Statement } from '../../program/code.ts'
import { foldersOf } from '../../program/folders.ts'
import { RunningProgram } from '../../program/interpreter.ts'
import type { Route } from '../../program/route.ts'
import { type FoundRoute, findRoutes, type ProgramReader, RouteFunctions, type Sources } from '../../program/routes.ts'
import { addSpecifiedRoutes } from '../../program/specifications.ts'
import { ClassValue, type FunctionValue, Library } from '../../program/values.ts'
import { typescriptReader } from '../reader.ts'
import { sourceNextTo } from '../resolve.ts'
import { ClassPrograms } from './class-programs.ts'
import { addControllers } from './controllers.ts'
import { addFileRoutes } from './file-routes.ts'
import { ROUTING_LIBRARIES } from './kinds.ts'
import { scriptLibraries } from './libraries.ts'
import { fileName, modulesIn, ScriptModules } from './modules.ts'
import { addMoleculerRoutes } from './moleculer.ts'
import { outlineOf } from './outline.ts'
import { translateScript } from './translate.ts'

export interface ScriptProgram extends Sources {
  /** All files of the repository, for code that loads the files of a folder. */
  all: ReadonlySet<string>
  /** Returns the file that an import in another file leads to. */
  resolve(file: string, specifier: string): string | undefined
}

const ROUTERS = 'app|App|router|Router|server|fastify|routes|handler'

/** Matches the files that may add routes, as an extended regular expression. */
const FILES = [
  `(from|import|require)[ (]*['"](npm:)?(${ROUTING_LIBRARIES})(@[^'"]*)?['"]`,
  `(${ROUTERS})[.](get|post|put|patch|delete|all|use|route|register|group|resources?)[(]`,
  `[( ]api[.](use|route|register|openapi)[(]`,
  // `{ 'get /orders': list }`
  `['"](get|post|put|patch|delete|GET|POST|PUT|PATCH|DELETE) /[^ ]*['"]:`,
  // `addOrders(app)`, `export default (app) => …`, but no path with a folder "(app)"
  '[A-Za-z0-9_ ][(](app|router|server|fastify)(: *[A-Za-z.]+)?[,)]',
  'Bun[.]serve[(]',
  // `@Controller('orders')`, `class OrdersController`, and the starts of such programs
  '@([A-Za-z_]+[.])?([A-Za-z]*[cC]ontroller|[rR]oute|Configuration)[(]|class [A-Za-z]+Controller(Base)? ',
  'NestFactory|setGlobalPrefix|enableVersioning|(create|use)(Express|Koa)Server[(]|RegisterRoutes|InversifyExpressServer',
].join('|')

// Calls that may add routes or create routers.
const SIGNS =
  /['"](?:get|post|put|patch|delete|GET|POST|PUT|PATCH|DELETE) \/[^\s'"]*['"]:|\.\s*(?:get|post|put|patch|delete|del|all|head|options)(?:Async)?\s*(?:<[^()]{0,200}>)?\(\s*(?:['"`]|\[|\/|\{|[\w$.]*(?:[pP]ath|[pP]refix|[rR]oute|PATH|ROUTE|PREFIX|[uU]rl|URL|[bB]ase))|\.\s*(?:use|route|register|mount|group|guard|openapi|basePath|resources?|configure)\s*(?:<[^()]{0,200}>)?\(|\b(?:Router|express|[fF]astify|\w*Hono|Elysia|Koa|polka|createServer|createRouter)\s*(?:<[^()]{0,200}>)?\(|\b(?:Bun|Deno)\.serve\(|\](?:\s*as \w+\))?\(\s*[\w$.]*(?:[pP]ath|[rR]oute|[uU]rl)|\(\s*(?:app|router|server|fastify)\s*[,)]|NestFactory\.|\b(?:setGlobalPrefix|enableVersioning|\w+ExpressServer|\w+KoaServer|RegisterRoutes)\(|\b(?:add|register|load|mount|set[uU]p)\w*Route(?:r?s|r)?\(/

const ROW = /['"](?:get|post|put|patch|delete) \//iy

const MAKES_ROUTER = /\b(?:Router|[eE]xpress|[fF]astify|\w*Hono|Elysia|Koa|polka)\s*(?:<[^()]{0,200}>)?\(/

/** Finds the routes of a program in TypeScript or JavaScript by running the code that adds them. */
export function typescriptRoutesOf(given: ScriptProgram): FoundRoute[] {
  // The compiler may have written its output next to the sources.
  const program = { ...given, files: given.files.filter((file) => !sourceNextTo(file, given.all)) }
  const files = new Set(program.files)
  const routeFunctions = new ScriptFunctions(program, SIGNS)
  const run: RunningProgram = new RunningProgram(
    scriptLibraries(
      { mayAddRoutes: (fn) => routeFunctions.has(fn), mayConstruct: routeFunctions.mayConstruct },
      () => modules,
      () => programs,
      foldersOf(program.all),
    ),
  )
  const modules: ScriptModules = new ScriptModules(run, program, (file) => files.has(file))
  const programs: ClassPrograms = new ClassPrograms(run, program.all, (file) => modules.at(file))
  modules.complete = once(() => {
    const classes = program.files.flatMap((file) => modules.classesIn(file))
    addControllers(run, programs, classes)
    addFileRoutes(run, { ...program, moduleAt: (file) => modules.at(file) })
    // Other frameworks name files like services, too.
    if (program.filesWith(['moleculer']).length > 0) addMoleculerRoutes(run, program.all, (file) => modules.at(file))
  })
  const controllerNamed = (name: string, specification: string) => {
    const found = controllerFile(program.all, name, specification)
    return found === undefined ? undefined : modules.at(found)
  }
  addSpecifiedRoutes(run, program.all, program.textOf, controllerNamed)
  const routes = findRoutes(run, { ...program, files: inOrder(program) }, modules, routeFunctions)
  const unused = unusedModules(program, routes)
  // Other tables with such keys may describe the routes of another program.
  const hasTable = routes.some(({ isAssumed, file, code }) => !isAssumed && isRow(program.textOf(file), code.from))
  const nameOf = ({ root, field }: FoundRoute) => `${root} ${field}`
  // tsoa generates such a file from controllers.
  const isGenerated = keeping((file) => program.textOf(file).includes('export function RegisterRoutes('))
  const written = new Set(routes.filter(({ file }) => !isGenerated(file)).map(nameOf))
  return routes.filter(
    (route) =>
      !unused.has(route.file) &&
      (!route.isAssumed || hasTable) &&
      !(written.has(nameOf(route)) && isGenerated(route.file)),
  )
}

/** Returns the file of a controller in a specification: `api/controllers/orders.js` for "orders". */
function controllerFile(files: FileList, name: string, specification: string): string | undefined {
  const pattern = new RegExp(`(?:^|/)${quoted(name)}(?:/index)?\\.[cm]?[jt]s$`)
  const found = name ? [...files].filter((file) => pattern.test(file)) : []
  const [folder] = specification.split('/')
  return found.find((file) => /(?:^|\/)(?:controllers|handlers)\//.test(file) && file.startsWith(folder!)) ?? found[0]
}

function isRow(text: string, from: number): boolean {
  ROW.lastIndex = from
  return ROW.test(text)
}

/**
 * Returns the modules whose routers nothing mounts: code imports them only in a comment, or it imports most of their
 * neighbors, but not them.
 */
function unusedModules(
  { modulesIn, resolve, filesWith }: ScriptProgram,
  routes: readonly Route[],
): ReadonlySet<string> {
  const unmounted = new Set(routes.filter(isUnmounted).map(({ file }) => file))
  if (unmounted.size === 0) return unmounted
  const folders = new Set(Array.from(unmounted, folderOf))
  const neighbors = new Set(routes.flatMap(({ file }) => (folders.has(folderOf(file)) ? file : [])))
  const importing = filesWith([...new Set(Array.from(neighbors, fileName))])
  const namedBy = (kind: 'imported' | 'inComments') =>
    new Set(importing.flatMap((file) => modulesIn?.(file)[kind].flatMap((each) => resolve(file, each) ?? []) ?? []))
  const [imported, inComments] = [namedBy('imported'), namedBy('inComments')]
  const unused = [...unmounted].filter((file) => !imported.has(file))
  const countIn = (files: Iterable<string>, folder: string) =>
    Array.from(files).filter((file) => folderOf(file) === folder).length
  // A function that isn't known may mount all files of a folder.
  const isFolderImported = keeping((folder) => countIn(unused, folder) < countIn(neighbors, folder) / 2)
  return new Set(unused.filter((file) => inComments.has(file) || isFolderImported(folderOf(file))))
}

/** Returns the folder that contains a module: `routes` for `routes/orders/index.ts`. */
const folderOf = (file: string): string => posix.dirname(/(?:^|\/)index\.\w+$/.test(file) ? posix.dirname(file) : file)

/** Libraries whose routers have no effect until another one mounts them. */
const NEEDS_MOUNT = /^(?:express\.Router|(?:@koa\/|koa-)router)$/

function isUnmounted({ router }: Route): boolean {
  let top = router
  while (top.parent) top = top.parent
  const { type, givenTo } = top.thing ?? {}
  return (
    top.mounts.length === 0 &&
    ((!!givenTo && !givenTo.owner) || (type instanceof Library && NEEDS_MOUNT.test(type.name)))
  )
}

/** Returns files that others import after those, because most functions then run with their callers. */
function inOrder({ files, codeOf, resolve }: ScriptProgram): string[] {
  const isRelevant = new Set(files)
  const imports = new Map(
    files.map((file) => {
      const found = specifiersIn(codeOf(file).statements).flatMap((specifier) => resolve(file, specifier) ?? [])
      return [file, found.filter((each) => each !== file && isRelevant.has(each))] as const
    }),
  )
  const imported = new Set([...imports.values()].flat())
  const visited = new Set<string>()
  const order: string[] = []
  const visit = (file: string) => {
    if (visited.has(file)) return
    visited.add(file)
    for (const each of imports.get(file) ?? []) visit(each)
    order.push(file)
  }
  // Modules that import each other must start where the program does.
  for (const file of files) if (!imported.has(file)) visit(file)
  for (const file of files) visit(file)
  return order.toReversed()
}

function specifiersIn(statements: readonly Statement[]): string[] {
  return statements.flatMap((statement) => {
    if (statement.is === 'import') return [statement.module]
    const value = statement.is === 'assign' || statement.is === 'run' ? statement.value : undefined
    const [first] =
      value?.is === 'call' && value.callee.is === 'name' && value.callee.name === 'require' ? value.given : []
    return first?.value.is === 'constant' && typeof first.value.value === 'string' ? [first.value.value] : []
  })
}

/** Wrappers call each other. */
const MOST_WRAPPERS = 5

class ScriptFunctions extends RouteFunctions {
  readonly #sources: Sources
  readonly #files: ReadonlySet<string>
  readonly #callers = new Map<FunctionCode, boolean>()
  readonly #classes = new Map<ClassCode, boolean>()

  constructor(sources: Sources, signs: RegExp) {
    super(sources, signs)
    this.#sources = sources
    this.#files = new Set(sources.files)
  }

  /** Whether an instance of the class may add routes when it is created, or later by its methods. */
  mayConstruct = (type: ClassValue): boolean => {
    const known = this.#classes.get(type.code)
    if (known !== undefined) return known
    // A class may extend itself in code with errors.
    this.#classes.set(type.code, false)
    const { code, scope } = type
    const found =
      code.methods.some((method) => this.has({ code: method, scope })) ||
      !!code.initial?.some(({ value: { from, to } }) =>
        super.has({ code: { from, to, name: '', parameters: [], body: () => [] }, scope }),
      ) ||
      type.bases().some((base) => base instanceof ClassValue && this.mayConstruct(base))
    this.#classes.set(code, found)
    return found
  }

  override has(fn: Pick<FunctionValue, 'code' | 'scope' | 'owner'>): boolean {
    if (fn.owner && fn.code.name === 'constructor') return this.mayConstruct(fn.owner)
    if (isHandler(fn.code, this.#sources.textOf(fn.scope.file))) return false
    return super.has(fn) || this.#isWrapperCalled(fn)
  }

  #isWrapperCalled({ code, scope: { file } }: Pick<FunctionValue, 'code' | 'scope'>): boolean {
    const { codeOf, textOf } = this.#sources
    const callsWrapper = () =>
      this.#files.has(file) && !!wrappersIn(codeOf(file))?.test(textOf(file).slice(code.from, code.to))
    const found = this.#callers.get(code) ?? callsWrapper()
    this.#callers.set(code, found)
    return found
  }
}

/** Returns a pattern for calls of functions that add routes to a router of their file. */
const wrappersIn = oncePer(({ statements, text }: ModuleCode): RegExp | undefined => {
  const all = statements.flatMap((statement) => {
    if (statement.is === 'function') return [statement.code]
    if (statement.is !== 'assign' || statement.to.is !== 'name') return []
    return statement.value?.is === 'function' ? [{ ...statement.value.code, name: statement.to.name }] : []
  })
  const others = new Set(all.filter((code) => !isHandler(code, text)))
  const found = new Set([...others].filter(({ from, to }) => SIGNS.test(text.slice(from, to))))
  for (let [round, count] = [0, 0]; found.size > count && round < MOST_WRAPPERS; round++) {
    count = found.size
    const pattern = callOf(found)
    for (const code of others) if (!found.has(code) && pattern.test(text.slice(code.from, code.to))) found.add(code)
  }
  return found.size > 0 ? callOf(found) : undefined
})

const callOf = (functions: Iterable<FunctionCode>) =>
  new RegExp(`(?<![\\w$.]|function )(?:${Array.from(functions, ({ name }) => quoted(name)).join('|')})\\(`)

const contextHandlers = new WeakMap<FunctionCode, boolean>()

/** Whether a function gets a request instead of a router. */
function isHandler(code: FunctionCode, text: string): boolean {
  const first = code.parameters[0]?.to
  const name = first?.is === 'name' ? first.name : ''
  if (/^_*(?:req|request)$/.test(name)) return true
  if (!/^_*(?:ctx|context|c|event|e)$/.test(name)) return false
  // A context may also be that of the program.
  const found = contextHandlers.get(code) ?? !MAKES_ROUTER.test(text.slice(code.from, code.to))
  contextHandlers.set(code, found)
  return found
}

export const typescriptProgram: ProgramReader = {
  ere: FILES,
  translate: (text, path) => translateScript(path, text),
  modulesIn,
  outlineOf,
  routesOf: (sources, all) =>
    typescriptRoutesOf({ ...sources, all, resolve: (file, specifier) => resolveIn(file, specifier, all) }),
}

const resolveIn = (file: string, specifier: string, files: FileList) =>
  typescriptReader.resolve(file, specifier, files) ?? typescriptReader.resolveInherited?.(file, specifier, files)
