import type { EntryDefinition, Pack } from '../../contract.ts'
import { pathFromSegments } from '../../shared/http.ts'
import { remix as example } from '../examples/file-routers.ts'
import { linesOf } from '../lines.ts'
import { answeredMethods } from './answered-methods.ts'
import { exported } from './exported.ts'

const EXPORTS = /\bexport\b[^;=]{0,80}\b(?:loader|action)\b/

const ROUTE_FILE = /(?:^|\/)app\/routes\/(.+?)(?:\/route)?\.[jt]sx?$/
/** The router of all pages whose files determine their paths. */
const PAGES = '@react-router'
// `export default [index('./home.tsx'), route('orders', './orders.tsx')]` in `app/routes.ts`
const LISTS_PAGES = /['"]@react-router\/dev\/routes['"][\s\S]*?\b(?:route|index|layout)\(/

const HANDLERS = new Set(['loader', 'action'])
// Text in brackets belongs to the name: `sitemap[.]xml`, `[robots.txt]`.
const BETWEEN_SEGMENTS = /[./](?![^[\]]*\])/

function entries(text: string, path: string): EntryDefinition[] {
  const [, route] = ROUTE_FILE.exec(path) ?? []
  // The folder may also contain modules that only its routes use: `orders.server.ts`, `+shared/form.tsx`.
  if (!route || /\.(?:server|client)$|(?:^|\/)\+/.test(route)) return []
  const segments = route.split(BETWEEN_SEGMENTS).map((segment) => segment.replace(/[_+]$/, '').replace(/[[\]]/g, ''))
  const field = pathFromSegments(segments)
  // The pages of a layout have other paths than its file: `_app.tsx` doesn't load data for `/`.
  if (field === '/' && /^_(?!index$)/.test(segments.at(-1) ?? '')) return []
  const all = exported(text, HANDLERS)
  return all.flatMap(({ name, ...place }) => {
    const end = Math.min(...all.flatMap(({ line }) => (line > place.line ? line : [])))
    const methods = name === 'loader' ? ['GET'] : actionMethods(linesOf(text).slice(place.line - 1, end - 1))
    return methods.map((root): EntryDefinition => ({ api: 'http', root, field, on: PAGES, ...place }))
  })
}

// `export const action = createRoute({ body: Order, method: 'PUT' }, async () => …)`
const MADE = /^\s*(?:export\s+)?(?:const|let)\s[^=]*=\s*[\w$.]+\(/
const OPTION = /^\s*method:\s*['"](POST|PUT|PATCH|DELETE)['"]/
const MOST_OPTIONS = 20

/** Returns the methods that an action handles. Forms send POST. */
function actionMethods(lines: readonly string[]): readonly string[] {
  const options = MADE.test(lines[0]!) ? lines.slice(1, MOST_OPTIONS) : []
  const [option] = options.flatMap((line) => OPTION.exec(line)?.[1] ?? [])
  if (option) return [option]
  const found = answeredMethods(lines.join('\n')).filter((method) => !/^(?:ALL|GET|HEAD|OPTIONS)$/.test(method))
  return found.length > 0 ? found : ['POST']
}

export const remix: Pack = {
  id: 'typescript/api/remix',
  name: 'Remix / React Router',
  libraries: {
    '@remix-run/node': ['Remix', 'framework'],
    '@react-router/node': ['React Router', 'framework'],
  },
  roles: [
    { layer: 'entry', registers: /^export\s+(?:async\s+)?function\s+(?:loader|action)\b/m },
    // Elsewhere, a `loader` may be anything.
    { layer: 'entry', uses: EXPORTS },
  ],
  entries,
  mounts: {
    ere: '@react-router/dev/routes',
    find: (text) => (LISTS_PAGES.test(text) ? [{ prefix: '', on: PAGES, isList: true }] : []),
  },
  example: { api: [example] },
}
