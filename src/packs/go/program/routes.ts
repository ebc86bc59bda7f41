import { keeping } from '../../../../common/once.ts'
import type { FileList } from '../../contract.ts'
import { RunningProgram } from '../../program/interpreter.ts'
import { type FoundRoute, findRoutes, type ProgramReader, RouteFunctions, type Sources } from '../../program/routes.ts'
import { ClassValue, type Value } from '../../program/values.ts'
import { joinPath } from '../../shared/http.ts'
import { goReader } from '../language.ts'
import { folderOf, type GoIndex, isPackageFile, type Method } from '../packages.ts'
import { translateGo } from './declarations.ts'
import { addGatewayRoutes } from './gateway.ts'
import { answerAbout, askedNames, type KnownNames, knownNames } from './known-names.ts'
import { goLibraries } from './libraries.ts'
import { DISPATCHES, FORWARDS, outlineOf } from './outline.ts'
import { GoPackages } from './packages.ts'
import { addListedRoutes } from './revel.ts'
import { isRequestHandler } from './router-methods.ts'

export interface GoProgram extends Sources {
  names: KnownNames
}

// `r.Get("/orders", list)`, `r.Get(ordersPath, list)`, `r.Get(base+"/orders", list)`
const PATH = String.raw`("[/"]|[A-Za-z.]*([pP]ath|[pP]refix|[rR]oute|BaseURL)|[A-Za-z.]+ ?\+ ?"/|[a-z]+\.Method[A-Z]|$)`
const METHOD = '"(GET|POST|PUT|PATCH|DELETE)"'
/** Matches the code that adds routes or gets a router. */
const ERE = [
  String.raw`\.(GET|POST|PUT|PATCH|DELETE|ANY|ALL)\(|Auto(Router|Prefix)\(|\.BindHandler\(`,
  String.raw`(^|[^A-Za-z_])(Get|Post|Put|Patch|Delete|Any|All|Add|Path|Resource|Route|Register|Method|Static[A-Za-z]*)\([[:space:]]*${PATH}`,
  String.raw`\.(Group|PathPrefix|Combo|Party|Mount[A-Za-z]*|Methods|(Add|Register)(Route|Endpoint)s?|Handle|HandleFunc|Handler|ServeFiles)\(|[hH]andleFunc\(|[^p]\.HandlerFunc\(|ServeHTTP\(`,
  // `{"GET", "/orders", list}`, `{Method: http.MethodGet, Path: "/orders"}`, `routes["/orders"] = list`
  String.raw`${METHOD},[[:space:]]*"/|[mM]ethod:[[:space:]]*(${METHOD}|http\.Method)|[rR]oute[A-Za-z]*\["/|\["[A-Z]+"\]\["/`,
  // `attach(http.MethodGet, "/orders", list)`, `attach("/orders", http.MethodGet, s.list)`, `r.Match([]string{"GET"}, …)`
  String.raw`\.Method[A-Z][a-z]+,[[:space:]]*("/[^"]*"|path),[[:space:]]*[A-Za-z.]+[,(]?|"/[^"]*",[[:space:]]*[a-z]+\.Method[A-Z][a-z]+,[[:space:]]*[A-Za-z]+\.[A-Za-z]+[,)]|Match\(\[\]string|\[\]string\{${METHOD}`,
  // `func NewAdminRouter() *AdminRouter {`
  String.raw`^func .*\) \*?([a-z]+\.)?[A-Za-z]*(Router|Mux)[A-Za-z]* \{`,
  // `web.Router("/orders", …)`, `s.subGroup("/orders")`
  String.raw`(Router|Namespace|WithPrefix|[a-z]Group)\([[:space:]]*"`,
  String.raw`(huma|fuego)\.(Register|Get|Post|Put|Patch|Delete|All)\(|rata\.NewRouter\(|\.ControllerComments\{`,
  String.raw`\.(ServeMux|[A-Za-z]*Router[A-Za-z]*|Routes|IRoutes?)[,)]|(gin|echo|fiber|huma|chi|iris|server|rest|flamego|web)\.(Engine|Echo|Group|App|Mux|API|Party|Application|Hertz|Server)[,)]`,
].join('|')
const SIGNS = new RegExp(ERE.replaceAll('[[:space:]]', String.raw`\s`), 'm')
// An application may collect functions before it calls them with a router.
const COLLECTS = /[rR]egist|[rR]oute|= append\(/
// `func Add(method, path string, handler Handler) { routes = append(routes, Route{method, path, handler}) }`
const KEEPS_HANDLER = /^[^{]*Handler(?:Func)?\b[^{]*\{[^}]*= append\(/
const MOST_IMPLEMENTATIONS = 80

/** Finds the routes of a Go program by running the functions that add them. */
export function goRoutesOf(program: GoProgram): FoundRoute[] {
  const { names } = program
  const functions = new RouteFunctions(program, (fn, text) => {
    const forwards = (fn.code.name ? DISPATCHES : FORWARDS).test(text)
    const adds = SIGNS.test(text) || (fn.code.name === 'init' && COLLECTS.test(text)) || KEEPS_HANDLER.test(text)
    return (forwards || adds) && (isRequestHandler(fn) ? forwards : adds)
  })
  const files = new Set(program.files)
  const run: RunningProgram = new RunningProgram({
    ...goLibraries,
    mayAddRoutes: (fn) => functions.has(fn),
    implementations: (type, name) =>
      methodsBehind(names, type, name)
        .filter(({ file }) => files.has(file))
        .slice(0, MOST_IMPLEMENTATIONS)
        .flatMap(({ file, type }) => packages.method(file, type, name) ?? []),
    methodNames: (type) => packages.methodNames(type),
  })
  const packages: GoPackages = new GoPackages(run, program)
  addListedRoutes(run, names.specifications(), program.textOf, (folder, type, name) => {
    const method = names.methods(name).find((each) => each.type === type && each.file.startsWith(folder))
    return method && packages.method(method.file, type, name)
  })
  addGatewayRoutes(run, program.textOf, names, ({ file, type }, name) => packages.method(file, type, name))
  const basePath = keeping((folder) => generatedBasePath(program, folder))
  return findRoutes(run, program, packages, functions).map((route) => {
    const prefix = route.isAssumed ? basePath(folderOf(route.file)) : ''
    return prefix ? { ...route, field: joinPath(prefix, route.field) } : route
  })
}

/** Returns the methods that a call may mean. */
function methodsBehind(names: KnownNames, type: Value | undefined, name: string): readonly Method[] {
  const found = type instanceof ClassValue ? names.implementations(folderOf(type.scope.file), type.code.name, name) : []
  // An embedded struct may have some of the methods.
  return found.length > 0 ? found : names.methods(name)
}

/** Returns the path of a server that go-swagger generated: `restapi/operations` has the routes, `restapi` the specification. */
function generatedBasePath({ names, textOf }: GoProgram, folder: string): string {
  const file = folder.endsWith('operations') && names.declaring(folderOf(folder), 'SwaggerJSON')
  return (file && /"basePath": "([^"\n]+)"/.exec(textOf(file))?.[1]) || ''
}

const namesIn = (files: FileList) => knownNames(goReader.index!(files) as GoIndex, files)

export const goProgram: ProgramReader = {
  ere: ERE,
  translate: translateGo,
  outlineOf,
  lookUp: (question, files) => answerAbout(namesIn(files), question),
  routesOf: (sources, files) =>
    goRoutesOf({
      ...sources,
      files: sources.files.filter(isPackageFile),
      names: sources.lookUp ? askedNames(sources.lookUp) : namesIn(files),
    }),
}
