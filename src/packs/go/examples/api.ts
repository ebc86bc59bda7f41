import type { ApiWriter, ExampleFiles, ExampleRoute } from '../../example-contract.ts'
import { camel, pascal, routeGroups, serviceImports, serviceOf, subPath } from '../../example-text.ts'
import { block, goFile } from './app.ts'

type Groups = ReadonlyMap<string, readonly ExampleRoute[]>

type Router = {
  name: string
  handlers: { library: string; parameters: string; result?: 'error' }
  library?: string
  /** Returns the code that registers all routes. */
  lines(groups: Groups): string[]
  /** Returns files that connect the router with the handlers. */
  files?(groups: Groups): ExampleFiles
}

const CHI = 'github.com/go-chi/chi/v5'
const GIN = 'github.com/gin-gonic/gin'
const ECHO = 'github.com/labstack/echo/v4'
const FIBER = 'github.com/gofiber/fiber/v2'
const GORILLA = 'github.com/gorilla/mux'
const NET_HTTP = { library: 'net/http', parameters: 'w http.ResponseWriter, r *http.Request' }

const handler = (route: ExampleRoute) => `${pascal(route.name)}Handler`
const methodName = ({ method }: ExampleRoute) => pascal(method.toLowerCase())

const eachGroup = (groups: Groups, lines: (group: string, routes: readonly ExampleRoute[]) => string[]) =>
  [...groups].flatMap(([group, routes]) => lines(group, routes))

function apiWriter({ name, handlers, library, lines, files }: Router): ApiWriter {
  const wiring = 'internal/api/router.go'
  const result = handlers.result ? ` ${handlers.result}` : ''
  return {
    name,
    wiring,
    files(context) {
      const groups = routeGroups(context.spec.routes)
      const imports = library ? [handlers.library, library] : [handlers.library]
      const handlerFiles = [...groups].map(([group, routes]) => {
        const file = `internal/api/${group}.go`
        const functions = routes.flatMap((route) =>
          block(`func ${handler(route)}(${handlers.parameters})${result}`, [
            'var payload map[string]any',
            context.call(serviceOf(context, route)),
            ...(handlers.result ? ['return nil'] : []),
          ]),
        )
        return [file, goFile('api', [handlers.library, ...serviceImports(context, file, routes)], functions)] as const
      })
      return new Map([
        ...handlerFiles,
        ...(files?.(groups) ?? []),
        [wiring, goFile('api', imports, block('func Router()', lines(groups)))],
      ])
    },
  }
}

export const nethttp = apiWriter({
  name: 'net/http',
  handlers: NET_HTTP,
  lines: (groups) => [
    'mux := http.NewServeMux()',
    ...eachGroup(groups, (_group, routes) =>
      routes.map((route) => `mux.HandleFunc("${route.method} ${route.path}", ${handler(route)})`),
    ),
    'http.ListenAndServe(":8080", mux)',
  ],
})

export const chi = apiWriter({
  name: 'chi',
  handlers: NET_HTTP,
  library: CHI,
  lines: (groups) => [
    'r := chi.NewRouter()',
    ...eachGroup(groups, (group, routes) => [
      `r.Route("/${group}", func(r chi.Router) {`,
      ...routes.map((route) => `\tr.${methodName(route)}("${subPath(route)}", ${handler(route)})`),
      '})',
    ]),
    'http.ListenAndServe(":8080", r)',
  ],
})

export const gin = apiWriter({
  name: 'gin',
  handlers: { library: GIN, parameters: 'c *gin.Context' },
  lines: (groups) => [
    'r := gin.Default()',
    ...eachGroup(groups, (group, routes) => [
      `${camel(group)} := r.Group("/${group}")`,
      ...routes.map((route) => `${camel(group)}.${route.method}("${subPath(route)}", ${handler(route)})`),
    ]),
    'r.Run()',
  ],
})

export const echo = apiWriter({
  name: 'echo',
  handlers: { library: ECHO, parameters: 'c echo.Context', result: 'error' },
  lines: (groups) => [
    'e := echo.New()',
    ...eachGroup(groups, (group) => [`register${pascal(group)}(e.Group("/${group}"))`]),
    'e.Start(":8080")',
  ],
  files: (groups) =>
    new Map(
      [...groups].map(([group, routes]) => {
        const lines = routes.map((route) => `g.${route.method}("${subPath(route)}", ${handler(route)})`)
        const register = block(`func register${pascal(group)}(g *echo.Group)`, lines)
        return [`internal/api/${group}_routes.go`, goFile('api', [ECHO], register)]
      }),
    ),
})

export const fiber = apiWriter({
  name: 'Fiber',
  handlers: { library: FIBER, parameters: 'c *fiber.Ctx', result: 'error' },
  lines: (groups) => [
    'app := fiber.New()',
    ...eachGroup(groups, (group, routes) => [
      `${camel(group)} := app.Group("/${group}")`,
      ...routes.map((route) => `${camel(group)}.${methodName(route)}("${subPath(route)}", ${handler(route)})`),
    ]),
    'app.Listen(":8080")',
  ],
})

export const gorilla = apiWriter({
  name: 'gorilla/mux',
  handlers: NET_HTTP,
  library: GORILLA,
  lines: (groups) => [
    'r := mux.NewRouter()',
    ...eachGroup(groups, (group, routes) => [
      `${camel(group)} := r.PathPrefix("/${group}").Subrouter()`,
      ...routes.map(
        (route) => `${camel(group)}.HandleFunc("${subPath(route)}", ${handler(route)}).Methods("${route.method}")`,
      ),
    ]),
    'http.ListenAndServe(":8080", r)',
  ],
})
