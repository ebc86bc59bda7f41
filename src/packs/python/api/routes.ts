import { type EntryDefinition, lineAt, type MountPrefix, type Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { fastapi, flask } from '../examples/routers.ts'

const ROUTER = /^(\w+)\s*=\s*(?:APIRouter|Blueprint)\([^)]*?\b(?:url_)?prefix\s*=\s*['"]([^'"]*)['"]/gm
const ROUTE =
  /^[ \t]*@(\w+)\.(get|post|put|patch|delete|head|options|api_route|route|websocket)\(\s*(['"])(.*?)\3(.*)/gm
// Without a prefix of its own the call still hands on that of the router it mounts on.
const MOUNT =
  /\.(?:include_router|register_blueprint)\(\s*(\w+)(?:\.\w+)*\s*(?:,[^)]*?\b(?:url_)?prefix\s*=\s*['"]([^'"]*)['"]|[,)])/g

const params = (path: string) => path.replace(/\{(\w+)(?::[^}]*)?\}/g, ':$1').replace(/<(?:[^<>:]+:)?(\w+)>/g, ':$1')

function methodsOf(decorator: string, rest: string): string[] {
  if (decorator === 'websocket') return ['WS']
  if (!decorator.endsWith('route')) return [decorator.toUpperCase()]
  const list = /\bmethods\s*=\s*[[(]([^\])]*)/.exec(rest)?.[1]
  return list === undefined ? ['GET'] : (list.toUpperCase().match(/\w+/g) ?? [])
}

function entries(text: string): EntryDefinition[] {
  const prefixes = new Map([...text.matchAll(ROUTER)].map((match) => [match[1], match[2] ?? '']))
  return [...text.matchAll(ROUTE)].flatMap((match) => {
    const [, receiver, decorator = '', , path = '', rest = ''] = match
    const field = joinPath(prefixes.get(receiver) ?? '', params(path))
    const line = lineAt(text, match.index)
    return methodsOf(decorator, rest).map((root): EntryDefinition => ({ api: 'http', root, field, line }))
  })
}

const mounts = (text: string): MountPrefix[] =>
  [...text.matchAll(MOUNT)].map((match) => ({ prefix: match[2] ?? '', name: match[1] ?? '' }))

export const pythonRoutes: Pack = {
  id: 'python/api/routes',
  name: 'FastAPI and Flask',
  libraries: {
    fastapi: ['FastAPI', 'framework'],
    flask: ['Flask', 'framework'],
    starlette: ['Starlette', 'framework'],
    quart: ['Quart', 'framework'],
    litestar: ['Litestar', 'framework'],
  },
  roles: [
    {
      layer: 'entry',
      registers: /^\s*@\w+\.(get|post|put|patch|delete|api_route|route)\(\s*['"]/m,
      imports: /^(fastapi|flask|starlette|quart|litestar)(\.|$)/,
    },
  ],
  entries,
  mounts: { ere: '(include_router|register_blueprint)\\(', find: mounts },
  example: { api: [fastapi, flask] },
}
