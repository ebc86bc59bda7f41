import { type EntryDefinition, lineAt, type Pack, quoted } from '../../contract.ts'
import { pathFromSegments } from '../../shared/http.ts'
import { sveltekit as example } from '../examples/file-routers.ts'
import { answeredMethods } from './answered-methods.ts'
import { exported, handlers } from './exported.ts'

const SVELTE_FILE = /(?:^|\/)src\/routes\/(?:(.+)\/)?\+(server|(?:page|layout)\.server)\.[jt]s$/
const GROUP = /^(?:\(.*\))?$/

const NITRO_FILE = /(?:^|\/)server\/(api|routes)\/(.+?)(?:\.(get|post|put|patch|delete))?\.[jt]s$/
// `defineCachedHandler(…)`, or a function of the program like `defineUserEventHandler(…)`
const NITRO_HANDLER = /\b(?:define\w*|event)Handler\(/

// SolidStart and HonoX
const HANDLER_FILE = /(?:^|\/)(?:src|app)\/routes\/(.+)\.[jt]sx?$/

// Cloudflare Pages: `export const onRequestGet = (context) => …`
const PAGES_FILE = /(?:^|\/)functions\/(.+)\.[jt]s$/
const ON_REQUEST = new Map(
  ['All', 'Get', 'Post', 'Put', 'Patch', 'Delete', 'Head', 'Options'].map((each) => [
    `onRequest${each === 'All' ? '' : each}`,
    each.toUpperCase(),
  ]),
)

// Vercel ignores names with an underscore. With a folder `src`, or settings of tools, `api` is a program of its own.
const FUNCTION_FILE = /^(api(?!.*\/_|\/src\/|.*\.config\.)|netlify\/functions)\/(.+)\.[jt]s$/

function entries(text: string, path: string): EntryDefinition[] {
  const svelte = SVELTE_FILE.exec(path)
  if (svelte) return svelteRoutes(text, svelte)
  const nitro = NITRO_FILE.exec(path)
  if (nitro) return nitroRoute(text, nitro)
  const [, pages] = (text.includes('onRequest') && PAGES_FILE.exec(path)) || []
  // `_middleware.ts`
  if (pages && !/(?:^|\/)_/.test(pages)) return pagesFunctions(text, pages)
  const [, route] = HANDLER_FILE.exec(path) ?? []
  if (route) return handlers(text, pathFromSegments(route.split('/')))
  const serverless = FUNCTION_FILE.exec(path)
  return serverless && exportsHandler(text) ? functionRoutes(text, serverless) : []
}

const DEFAULT = /\bexport\s+default\s+(async\b|function\b|\(|[\w$]+\(|([\w$]+)\s*;?\s*$)?/m
const MADE_FUNCTION =
  /^\s*(?::[^=]*)?=\s*(?!new\b|(?:express|fastify|(?:\w+\.)?Router)\()(?:async\b|function\b|\(|[\w$.]+\(|[\w$]+\s*=>)/i

// `export default function logged(req, res, next) {`
const MIDDLEWARE = /\bexport\s+default\s+(?:async\s+)?function\b[^{]{0,300},\s*next\b/

/** Whether the default export may be a function. Other servers have a folder `api`, too, with classes, routers and middleware. */
function exportsHandler(text: string): boolean {
  if (MIDDLEWARE.test(text)) return false
  const [, given, name] = DEFAULT.exec(text) ?? []
  if (!given || !name) return !!given
  const declared = new RegExp(`\\b(class|const|let|var)\\s+${quoted(name)}(?![\\w$])([^\\n]*)`).exec(text)
  return !declared || (declared[1] !== 'class' && MADE_FUNCTION.test(declared[2] ?? ''))
}

function svelteRoutes(text: string, [, folder = '', file]: RegExpExecArray): EntryDefinition[] {
  // The pages of a group have other paths than its folder: `(account)/+layout.server.ts` doesn't load data for `/`.
  if (file === 'layout.server' && folder.endsWith(')')) return []
  const field = pathFromSegments(folder.split('/'), GROUP)
  if (file === 'server') return handlers(text, field)
  const first = (name: string, root: string): EntryDefinition[] =>
    exported(text, new Set([name]))
      .slice(0, 1)
      .map(({ line, handler }) => ({ api: 'http', root, field, line, ...(handler && { handler }) }))
  return [...first('load', 'GET'), ...first('actions', 'POST')]
}

function nitroRoute(text: string, [, folder, route = '', method]: RegExpExecArray): EntryDefinition[] {
  const handler = NITRO_HANDLER.exec(text)
  if (!handler) return []
  const field = pathFromSegments([folder === 'api' ? 'api' : '', ...route.split('/')])
  const methods = method ? [method.toUpperCase()] : answeredMethods(text)
  return methods.map((root) => ({ api: 'http', root, field, line: lineAt(text, handler.index), wholeFile: true }))
}

const pagesFunctions = (text: string, path: string): EntryDefinition[] =>
  exported(text, new Set(ON_REQUEST.keys())).map(({ name, ...place }) => ({
    api: 'http',
    root: ON_REQUEST.get(name) ?? 'ALL',
    field: pathFromSegments(path.split('/')),
    ...place,
  }))

function functionRoutes(text: string, [, folder, route = '']: RegExpExecArray): EntryDefinition[] {
  const own = folder === 'api'
  const field = pathFromSegments([...(own ? ['api'] : ['.netlify', 'functions']), ...route.split('/')])
  const methods = own ? handlers(text, field) : []
  if (methods.length > 0) return methods
  return answeredMethods(text).map((root) => ({ api: 'http', root, field, line: 1, wholeFile: true }))
}

export const fileRouters: Pack = {
  id: 'typescript/api/file-routers',
  name: 'SvelteKit, Nuxt and serverless functions',
  libraries: {
    '@sveltejs/kit': ['SvelteKit', 'framework'],
    nuxt: ['Nuxt', 'framework'],
    nitropack: ['Nitro', 'framework'],
    '@vercel/node': ['Vercel Functions', 'framework'],
    '@netlify/functions': ['Netlify Functions', 'framework'],
  },
  roles: [{ layer: 'entry', registers: /\bdefine(?:\w*Event|Cached)Handler\(|\beventHandler\(/ }],
  entries,
  example: { api: [example] },
}
