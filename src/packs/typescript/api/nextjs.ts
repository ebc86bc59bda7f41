import type { EntryDefinition, Pack } from '../../contract.ts'
import { pathFromSegments } from '../../shared/http.ts'
import { nextjs as example } from '../examples/file-routers.ts'
import { matchingLines } from '../lines.ts'
import { handlers } from './method-handlers.ts'

const REGISTERS = new RegExp(
  [
    'export\\s+(?:async\\s+)?function\\s+(?:GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)\\b',
    'export\\s+const\\s+(?:GET|POST|PUT|PATCH|DELETE)\\s*=',
    `^[ \\t]*['"]use server['"]`,
  ].join('|'),
  'm',
)

const ROUTE_FILE = /(?:^|\/)app\/(?:(.+)\/)?route\.[jt]sx?$/
const PAGES_API_FILE = /(?:^|\/)pages\/(api\/.+)\.[jt]sx?$/
const USE_SERVER = /^\s*['"]use server['"]/
const ACTION = /^\s*export\s+(?:async\s+function|const)\s+([\w$]+)/

function entries(text: string, path: string): EntryDefinition[] {
  return [...routeHandlers(text, path), ...apiRoute(text, path), ...serverActions(text)]
}

function routeHandlers(text: string, path: string): EntryDefinition[] {
  const file = ROUTE_FILE.exec(path)
  return file ? handlers(text, pathFromSegments((file[1] ?? '').split('/'))) : []
}

function apiRoute(text: string, path: string): EntryDefinition[] {
  const [, route] = PAGES_API_FILE.exec(path) ?? []
  if (!route || !text.includes('export default')) return []
  return [{ api: 'http', root: 'ALL', field: pathFromSegments(route.split('/')), line: 1, wholeFile: true }]
}

function serverActions(text: string): EntryDefinition[] {
  if (!text.split('\n', 5).some((line) => USE_SERVER.test(line))) return []
  return matchingLines(text, ACTION).map(({ match, line }) => ({
    api: 'action',
    root: 'Action',
    field: match[1] ?? '',
    line,
  }))
}

export const nextjs: Pack = {
  id: 'typescript/api/nextjs',
  name: 'Next.js',
  libraries: { next: ['Next.js', 'framework'] },
  roles: [{ layer: 'entry', registers: REGISTERS, imports: /^next\/server$/ }],
  entries,
  example: { api: [example] },
}
