import { METHOD, VERB } from './paths.ts'
import { bare, CHAIN, count, withoutComment } from './syntax.ts'

// `return client.Get("/orders", query)`, `err := client.Get("/orders", &orders)`
const USES_RESULT = String.raw`(?<!(?:\breturn|\berr\s*:?=)\s*[\w.]+\()`
const ON = String.raw`\b(?<router>\w+)(?<chain>${CHAIN})`
const REGISTER = String.raw`\w*(?:[hH]andle|[rR]oute|[rR]egister|[aA]ttach|[mM]ount)(?!\w*[rR]equest)\w*`
const GIVEN_METHOD = `"(?<method>${METHOD})"`
const METHOD_AND_PATH = String.raw`\(\s*${GIVEN_METHOD}\s*,\s*"(?<path>[/|][^"]*|)"\s*,`
const FORMS = [
  // `r.Get("/orders", …)`, with or without middleware of its own; `g.GET("", …)`
  String.raw`${ON}\.(?<method>${METHOD}|(?:${VERB})(?=\(\s*"(?:[/|]|"\s*,)))\(${USES_RESULT}\s*"(?<path>(?!\w+://)[^"]*)"\s*,`,
  // `router.Handle("GET", "/orders", …)`
  String.raw`${ON}\.(?:Handle|Add|Method)r?(?:Func)?${METHOD_AND_PATH}`,
  // `attach(http.MethodGet, "/orders", …)`: the function registers routes, or is a method of a router.
  String.raw`\b(?<router>${REGISTER})(?<chain>)${METHOD_AND_PATH}`,
  // `router.Match([]string{"GET", "HEAD"}, "/health", …)`
  String.raw`${ON}\.Match\(\s*\[\]string\{\s*${GIVEN_METHOD}[^{}]*\}\s*,\s*"(?<path>/[^"]*)"\s*,`,
  // `mux.HandleFunc("GET example.com/orders", …)`, and an application's own `mux.HandleWithLogin("/orders", …)`
  String.raw`${ON}\.(?<method>Handle)(?!\w*(?:Request|Err))\w*\(\s*"(?<path>(?:[A-Z]+\s+)?[^\s"]*[/|][^\s"]*|)"\s*,`,
  // `handle("GET /orders", …)`
  String.raw`\b(?<router>${REGISTER})(?<chain>)\(\s*"(?<path>(?:${METHOD}) /[^"]*)"\s*,`,
  // `s.handle("/orders", s.list)`
  String.raw`\b(?<router>(?<method>handle)(?:Func)?)(?<chain>)\(\s*"(?<path>/[^"]*)"\s*,(?=\s*(?:\w+\.\w|func\())`,
  // `HandleFunc("api/orders", list)` in the package that declares the function
  String.raw`(?<![\w.])(?<router>(?<method>Handle)Func)(?<chain>)\(\s*"(?<path>[^\s"]+)"\s*,`,
  // `r.Mount("/metrics", promhttp.Handler())`: other calls usually return a router.
  String.raw`${ON}\.(?<method>Mount)\(\s*"(?<path>/[^"]*)"\s*,(?=\s*(?:prom)?http\.)`,
  // `router.Path("/orders").Methods("GET").HandlerFunc(…)`
  String.raw`${ON}\.Path(?:Prefix)?\(\s*"(?<path>[^"]*)"\s*\)${CHAIN}\.(?<method>Handle)r(?:Func)?\(`,
  // `m.Route("/orders", "GET,POST", …)`, `m.Methods("GET,POST", "/orders", …)`
  String.raw`${ON}\.Route\(\s*"(?<path>/[^"]*)"\s*,\s*"(?<method>${METHOD})\b[^"]*"\s*,`,
  String.raw`${ON}\.Methods\(\s*"(?<method>${METHOD})\b[^"]*"\s*,\s*"(?<path>/[^"]*)"\s*,`,
  // `orders.Methods("GET").HandlerFunc(…)`
  String.raw`\b(?<router>\w+)(?<chain>\.Methods\([^()]*\))\.(?<method>Handle)r(?:Func)?\(`,
  // `NewRoute("/orders", http.MethodGet, …)`
  String.raw`\b(?<router>${REGISTER})(?<chain>)\(\s*"(?<path>/[^"]*)"\s*,\s*${GIVEN_METHOD}"?\s*,`,
  // `routes["/orders"] = h.List`
  String.raw`\b(?<router>\w*[rR]oute\w*)(?<chain>)\["(?<path>/[^"]*)"\](?<method>)\s*=(?=\s*(?:func\b|\w+[.(]))`,
].map((form) => new RegExp(form))

/** A call that adds a route: `router` gets it, and `rest` is the text after the path. */
interface Registration {
  router: string
  chain: string
  method: string
  path: string
  rest: string
}

// Excludes most lines much faster than the forms.
const MAY_REGISTER = new RegExp(`${METHOD}|${VERB}|[hH]andle|[mM]ount|[rR]oute`)

function registration(line: string): Registration | undefined {
  if (!line.includes('"') || !MAY_REGISTER.test(line)) return undefined
  for (const form of FORMS) {
    const found = form.exec(line)
    const { router = '', chain = '', method = '', path = '' } = found?.groups ?? {}
    if (found) return { router, chain, method, path, rest: line.slice(found.index + found[0].length) }
  }
  return undefined
}

/** Returns the call that adds a route on a line, with its arguments on the lines below. */
export function registrationAt(lines: readonly string[], index: number): Registration | undefined {
  const found = startOfChain(lines, index).found ?? continued(lines, index)
  return found && { ...found, rest: restOfCall(lines, index, found.rest) }
}

// `}).Post("/orders", …)`, `Post("/orders", …)` after a line with a dot at its end
const LAST_CALL = new RegExp(String.raw`^\s*([)}]*)(\.?)((?:${METHOD}|${VERB}|HandleFunc|Handle)\(\s*"[/|].*)`)
const ROUTER_OF_CHAIN = /^\s*(?:\w+\.)*(\w+)\s*\.(?:\s*$|\w+\()/
const MOST_CHAIN_LINES = 30

/** Returns the last call of a chain that begins with the router on an earlier line. */
function continued(lines: readonly string[], index: number): Registration | undefined {
  const [, closing = '', dot, call] = LAST_CALL.exec(lines[index] ?? '') ?? []
  if (!call || (!dot && !lines[index - 1]?.trimEnd().endsWith('.'))) return undefined
  let open = closing.length
  for (let start = index - 1; start >= Math.max(0, index - MOST_CHAIN_LINES); start--) {
    const line = bare(lines[start] ?? '')
    open += count(line, ')') + count(line, '}') - count(line, '(') - count(line, '{')
    const isInside = open > 0 || /^\s*\./.test(line) || lines[start - 1]?.trimEnd().endsWith('.')
    if (isInside) continue
    const [, router] = ROUTER_OF_CHAIN.exec(line) ?? []
    const groups = withoutComment(lines[start] ?? '').match(/\.\w*Group\([^()]*\)/g) ?? []
    const found = router && registration(`${router}${groups.join('')}.${withoutComment(call)}`)
    // A short chain was already found on its first line.
    const first = startOfChain(lines, start)
    return found && !(first.found && first.last === index) ? found : undefined
  }
  return undefined
}

const CHAINED_METHODS = /\.\s*Methods\(([^()]*)\)/

const CONTINUES = /(?:\)\.|\.\w+\(|\.\w+\("[A-Z]+",|^\s*[\w.]+\.)\s*$/
const MOST_JOINED_LINES = 5

/** Returns the first route of a chain, for which it joins lines, and the index of the last one. */
function startOfChain(lines: readonly string[], index: number): { found: Registration | undefined; last: number } {
  let chain = withoutComment(lines[index] ?? '')
  let found = registration(chain)
  let last = index
  while (!found && CONTINUES.test(chain) && last < index + MOST_JOINED_LINES) {
    chain = chain.trimEnd() + withoutComment(lines[++last] ?? '').trim()
    found = registration(chain)
  }
  return { found, last }
}

/** Adds up to three lines if the call continues there. */
function restOfCall(lines: readonly string[], index: number, rest: string): string {
  let text = rest
  for (let next = index + 1; next <= index + 3 && next < lines.length; next++) {
    if (count(text, '(') < count(text, ')')) break
    text += ` ${withoutComment(lines[next] ?? '').trim()}`
  }
  return text
}

/**
 * Returns the methods in `.Methods("GET")`. Checks this line and the next two, unless they belong to another route, and
 * the last line of the statement.
 */
export function chainedMethods(lines: readonly string[], index: number, last: number): string[] {
  const below = lines.slice(index + 1, index + 3)
  const next = below.findIndex((line) => registration(withoutComment(line)))
  const own = [lines[index], ...(next === -1 ? below : below.slice(0, next)), last > index ? lines[last] : '']
  const [, list = ''] = CHAINED_METHODS.exec(own.join('\n')) ?? []
  const methods = Array.from(list.matchAll(/"([A-Z]+)"/g), ([, method = '']) => method)
  // Handlers of other methods answer these, too.
  const main = methods.filter((method) => method !== 'HEAD' && method !== 'OPTIONS')
  return main.length > 0 ? main : methods.length > 0 ? methods : ['ALL']
}
