import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { type MethodCall, methodCalls } from '../../shared/method-calls.ts'
import { trpc as example } from '../examples/trpc.ts'
import { matchingLines } from '../lines.ts'
import { describedRoute } from './described-route.ts'
import { apiRoute } from './nextjs.ts'
import { prefixIn } from './routers.ts'

const REGISTERS = /[pP]rocedure\b[^;]{0,200}?\.(?:query|mutation|subscription)\(/
// `createOrder: protectedProcedure`, `export const createOrder = protectedProcedure`
const PROCEDURE = /^\s*(?:(?:export\s+)?const\s+)?([\w$]+)\s*[:=]\s*[\w$.]*[pP]rocedure\b/
// `place: withRole('admin')`. A function may return the procedure if its handler gets the usual arguments.
const BUILT = /^\s*([\w$]+)\s*:\s*[\w$.]+\(/
const HANDLER = /^(?:async\s*)?\(\s*\{[^{}]*\b(?:ctx|input)\b/
const ROOTS = new Map([
  ['query', 'Query'],
  ['mutation', 'Mutation'],
  ['subscription', 'Subscription'],
])
function entries(text: string): EntryDefinition[] {
  const procedures = text.includes('rocedure') ? matchingLines(text, PROCEDURE) : []
  const built = /[rR]outer\(\{/.test(text) ? matchingLines(text, BUILT) : []
  if (procedures.length === 0 && built.length === 0) return []
  // The kind of a procedure follows its input, which may be long.
  return methodCalls(text).flatMap((call): EntryDefinition[] => {
    const root = ROOTS.get(call.method)
    const first = call.before[0] ?? call
    const isNamed = /[pP]rocedure$/.test(call.owner)
    const isBuilt = !isNamed && HANDLER.test(call.args[0] ?? '')
    const procedure = (isNamed ? procedures : isBuilt ? built : []).findLast(({ line }) => line <= first.line)
    if (!root || !procedure) return []
    const { line } = procedure
    return [{ api: 'rpc', root, field: procedure.match[1] ?? '', line }, ...restRoutes(call, line)]
  })
}

/** The router of all procedures that are also REST routes, which may be in any package. */
const REST = '@trpc'

/** Finds the REST route of a procedure: `.meta({ openapi: { method: 'GET', path: '/orders' } })`. */
function restRoutes({ before }: MethodCall, line: number): EntryDefinition[] {
  const meta = before.find(({ method }) => method === 'meta')?.args[0] ?? ''
  const route = /\bopenapi:/.test(meta) && !/\benabled:\s*false\b/.test(meta) && describedRoute(meta)
  return route ? [{ api: 'http', ...route, line, on: REST, isOnlyMounted: true }] : []
}

// `const rest = createOpenApiExpressMiddleware({ router })`
const SERVES_REST =
  /(?:\bconst\s+([\w$]+)\s*=\s*)?\b(createOpenApi[A-Z]\w+)\(\{(?:[^;]{0,300}?\bendpoint:\s*([^\n,}]+))?/

function restMounts(text: string, path = ''): MountPrefix[] {
  if (!/openApi/i.test(text)) return []
  const [, held, maker, endpoint] = SERVES_REST.exec(text) ?? []
  // `app.use('/api', createOpenApiExpressMiddleware({ router }))`, `app.use('/api', openApiMiddleware)`
  const used = methodCalls(text).flatMap(({ method, args }): MountPrefix[] => {
    const [name = ''] = /^[\w$]+/.exec(args.at(-1) ?? '') ?? []
    const isRest = method === 'use' && args.length > 1 && (name === held || /openApi/i.test(name))
    const prefix = isRest ? prefixIn(text, args[0]) : undefined
    return prefix === undefined ? [] : [{ prefix, name }]
  })
  if (!maker) return used
  // `pages/api/v1/[...trpc].ts`
  const own = apiRoute(text, path)[0]?.field.replace(/\*$/, '') ?? ''
  const prefix = maker === 'createOpenApiFetchHandler' ? prefixIn(text, endpoint) : own
  return prefix === undefined ? used : [...used, { prefix, name: REST, on: held ?? maker }]
}

export const trpc: Pack = {
  id: 'typescript/api/trpc',
  name: 'tRPC',
  libraries: { '@trpc/server': ['tRPC', 'api'] },
  roles: [
    { layer: 'entry', registers: REGISTERS, uses: /[pP]rocedure\b/ },
    { layer: 'entry', registers: /\b(?:createTRPCRouter|mergeRouters)\(\s*[{\w]/ },
  ],
  entries,
  mounts: { ere: 'createOpenApi[A-Z]|[oO]penApi[A-Za-z]*[)]', find: restMounts },
  example: { api: [example] },
}
