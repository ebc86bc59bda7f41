import { type EntryDefinition, lineAt, type MountPrefix, type Pack, quoted } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { pathFromSegments } from '../../shared/http.ts'
import { nextjs as example } from '../examples/file-routers.ts'
import { matchingLines } from '../lines.ts'
import { answeredMethods } from './answered-methods.ts'
import { exported, handlers } from './exported.ts'

// `function placeOrder(request: Request): Promise<Response>`
const ANSWERS = /\(\s*_?req(?:uest)?\s*:\s*\w*Request\w*\b[^()]{0,200}\)\s*:\s*(?:Promise<)?(?:Next)?Response\b/
const REGISTERS = new RegExp(
  [
    // An API client may have functions of these names, too, but they get an address.
    'export\\s+(?:async\\s+)?function\\s+(?:GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)\\b(?!(?:<[^()]*>)?\\(\\s*(?:ur[il]|path|\\w+\\s*:\\s*string)\\b)',
    'export\\s+const\\s+(?:GET|POST|PUT|PATCH|DELETE)\\s*[:=]',
    // `middleware.ts`, in newer versions `proxy.ts`
    'export\\s+(?:default\\s+)?(?:async\\s+)?function\\s+(?:middleware|proxy)\\(\\s*\\w+\\s*:\\s*NextRequest\\b',
    `^[ \\t]*['"]use server['"]`,
  ].join('|'),
  'm',
)

const ROUTE_FILE = /(?:^|\/)app\/(?:(.+)\/)?route\.[jt]sx?$/
const ROUTE_IN_SRC = /(?:^|\/)src\/app\/(?:(.+)\/)?route\.[jt]sx?$/
// The program may be called `app`, too: `apps/app/app/orders/route.ts`.
const PROGRAM = /^(?:apps|packages)\/[^/]+\/(?=(?:.+\/)?app\/)/
// Applications may keep other files in this folder, and name pages `orders.page.tsx`.
const PAGES_API_FILE = /(?:^|\/)pages\/(api\/.+?)(?:\.page)?\.[jt]sx?$/
const PAGE_FILE = /(?:^|\/)pages\/(?!api\/)(.+?)(?:\.page)?\.[jt]sx?$/
// `export default`, or `export { default } from './orders'`
const DEFAULT = /\bexport\s+(?:(default)\b|\{[^{}]*\bdefault\b)/
const USE_SERVER = /^\s*['"]use server['"]/
const ACTION = /^\s*export\s+(?:async\s+function|const)\s+([\w$]+)/

function entries(text: string, path: string): EntryDefinition[] {
  return [...routeHandlers(text, path), ...apiRoute(text, path), ...pageRoute(text, path), ...serverActions(text)]
}

// `export const GET = handle(app)`, `export const GET = app.fetch`
const PASSES_ON = /^export\s+const\s+GET\s*=\s*(?:handle\(\w+\)|\w+\.(?:fetch|handle)\b)/m

// `export * from '../route'`
const ALL = /^[ \t]*export\s*\*\s*from\b/m

function routeHandlers(text: string, path: string): EntryDefinition[] {
  const file = ROUTE_IN_SRC.exec(path) ?? ROUTE_FILE.exec(path.replace(PROGRAM, ''))
  if (!file) return []
  const field = pathFromSegments((file[1] ?? '').split('/'))
  // The routes of the other framework are found where they are declared.
  if (field.endsWith('*') && PASSES_ON.test(text)) return []
  const all = ALL.exec(text)
  const passedOn: EntryDefinition[] = all ? [{ api: 'http', root: 'ALL', field, line: lineAt(text, all.index) }] : []
  return [...handlers(text, field), ...passedOn]
}

// next-connect: `handler.get(list)`, or a chain of such calls
const CONNECTED = /^([\w$]+|[ \t]+)\.(get|post|put|patch|delete)\((['"`]?)/
const EXPORTED = /\bexport\s+default\s+([\w$]+)/

export function apiRoute(text: string, path: string): EntryDefinition[] {
  const [, route] = PAGES_API_FILE.exec(path) ?? []
  const found = route && DEFAULT.exec(text)
  if (!found) return []
  const field = pathFromSegments(route.split('/'))
  const [, handler] = EXPORTED.exec(text) ?? []
  const connected = matchingLines(text, CONNECTED).filter(
    ({ match }) => match[1] === handler || text.includes('next-connect'),
  )
  if (connected.length > 0)
    return connected.flatMap(({ match, line }) =>
      // Routes with a path are found by running the program.
      match[3] ? [] : { api: 'http', root: match[2]!.toUpperCase(), field, line },
    )
  const imported = found[1] ? handler && importsName(text, handler) && handler : 'default'
  const place = { line: 1, wholeFile: true, ...(imported && { handler: imported }) } as const
  return answeredMethods(text).map((root) => ({ api: 'http', root, field, ...place }))
}

const importsName = (text: string, name: string) =>
  new RegExp(`^import\\b[^;'"]*(?<![\\w$])${quoted(name)}(?![\\w$])`, 'm').test(text)

const LOADS_DATA = new Set(['getServerSideProps'])

/** Other pages are rendered by the build or in the browser. */
function pageRoute(text: string, path: string): EntryDefinition[] {
  const [, route] = PAGE_FILE.exec(path) ?? []
  // A file next to a page may only have the function that loads its data.
  if (!route || !DEFAULT.test(text)) return []
  const field = pathFromSegments(route.split('/'))
  return exported(text, LOADS_DATA).map(({ name, ...place }) => ({ api: 'http', root: 'GET', field, ...place }))
}

function serverActions(text: string): EntryDefinition[] {
  if (!text.split('\n', 5).some((line) => USE_SERVER.test(line))) return []
  return matchingLines(codeOf(text, 'script').bare, ACTION).map(({ match, line }) => ({
    api: 'action',
    root: 'Action',
    field: match[1] ?? '',
    line,
  }))
}

const BASE_PATH = /\bbasePath:\s*['"`](\/[^'"`\n]*)['"`]/

/** Reads the path that the configuration puts before all others of the application. */
function basePath(text: string): MountPrefix[] {
  const [, prefix] = (/\bnextConfig\b|\breactStrictMode:/i.test(text) && BASE_PATH.exec(text)) || []
  return prefix ? [{ prefix, everywhere: true }] : []
}

export const nextjs: Pack = {
  id: 'typescript/api/nextjs',
  name: 'Next.js',
  libraries: { next: ['Next.js', 'framework'] },
  roles: [{ layer: 'entry', registers: REGISTERS, handles: ANSWERS, imports: /^next\/server$/ }],
  entries,
  mounts: { ere: 'basePath:', find: basePath },
  example: { api: [example] },
}
