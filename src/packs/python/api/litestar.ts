import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { classesOf } from '../classes.ts'
import { templatePath } from './paths.ts'

const IMPORTED = /^[ \t]*(?:from|import)[ \t]+(?:litestar|starlite)\b/m
// `@get('/orders')`, `@post(path=['/orders', '/sales'])`, `@get()`
const ROUTE = /^[ \t]*@(get|post|put|patch|delete|head|route|websocket|websocket_listener)\(/gm
// `api = Router(path='/api', route_handlers=[OrderController, list_users])`
const ROUTER = /^[ \t]*(\w+)\s*(?::[^=\n]*)?=\s*(?:Router|Litestar)\(/gm
const PATH = /^[ \t]+path\s*(?::[^=\n]*)?=\s*(.+)/m

/** `@get('/orders')` in a class adds to the path of the class. */
function entries(text: string): EntryDefinition[] {
  if (!/litestar|starlite/.test(text) || !IMPORTED.test(text)) return []
  const classes = classesOf(text).map(({ name, line, body }) => ({
    name,
    line,
    end: line + body.split('\n').length - 1,
    path: textIn(text, PATH.exec(body)?.[1]?.trim()) ?? '',
  }))
  return callsOf(text, ROUTE).flatMap((call): EntryDefinition[] => {
    const isIndented = /[ \t]/.test(text[text.lastIndexOf('\n', call.start) + 1] ?? '')
    const owner = isIndented ? classes.find(({ line, end }) => line < call.line && call.line <= end) : undefined
    return pathsOf(text, call).flatMap((own) =>
      methodsOf(call).map((root) => ({
        api: 'http',
        root,
        field: joinPath(templatePath(owner?.path ?? ''), templatePath(own)),
        line: call.line,
        ...(owner && { on: owner.name }),
      })),
    )
  })
}

function pathsOf(text: string, call: Call): string[] {
  const given = argumentOf(call, 'path', 0) ?? "'/'"
  const list = given.startsWith('[') ? given.slice(1, -1).split(',') : [given]
  return list.flatMap((each) => textIn(text, each.trim()) ?? [])
}

function methodsOf(call: Call): string[] {
  const [kind = ''] = call.names
  if (kind.startsWith('websocket')) return ['WS']
  if (kind !== 'route') return [kind.toUpperCase()]
  return argumentOf(call, 'http_method')?.match(/\b[A-Z]+\b/g) ?? ['ALL']
}

function mounts(text: string): MountPrefix[] {
  if (!text.includes('route_handlers')) return []
  return callsOf(text, ROUTER).flatMap((call) => {
    const prefix = templatePath(textIn(text, argumentOf(call, 'path')) ?? '')
    const handlers = argumentOf(call, 'route_handlers')?.match(/(?<![\w.])\w+(?:\.\w+)?(?=\s*[,\]])/g) ?? []
    return handlers.map((handler) => {
      const [name, member] = handler.split('.')
      return { prefix, name, ...(member && { member }), on: call.names[0] }
    })
  })
}

export const litestar: Pack = {
  id: 'python/api/litestar',
  name: 'Litestar',
  roles: [{ layer: 'entry', registers: /\(Controller\)|\broute_handlers\s*=/ }],
  entries,
  entriesEre: 'litestar|starlite',
  mounts: { ere: 'route_handlers', find: mounts },
}
