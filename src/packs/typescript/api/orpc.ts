import type { EntryDefinition, Pack } from '../../contract.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { describedRoute } from './described-route.ts'

/** The router of all procedures with a path, which may be in any package. */
const PROCEDURES = '@orpc'

/** Finds `procedure.route({ method: 'GET', path: '/orders' }).input(schema).handler(list)`. */
function entries(text: string): EntryDefinition[] {
  if (!text.includes('.handler(')) return []
  return methodCalls(text).flatMap(({ method, before, args: [handler = ''] }): EntryDefinition[] => {
    const call = method === 'handler' ? before.find((each) => each.method === 'route') : undefined
    const route = call && describedRoute(call.args[0] ?? '')
    if (!route) return []
    const named = /^[\w$.]+$/.test(handler) && { handler }
    return [{ api: 'http', ...route, line: call.line, on: PROCEDURES, ...named }]
  })
}

// `new OpenAPIHandler(router)`, then `handler.handle(request, { prefix: '/api' })`
const PREFIX = /\.handle\([^;]{0,300}?\bprefix:\s*['"`](\/[^'"`\n]*)['"`]/

export const orpc: Pack = {
  id: 'typescript/api/orpc',
  name: 'oRPC',
  libraries: { '@orpc/server': ['oRPC', 'api'] },
  entries,
  mounts: {
    ere: 'new OpenAPIHandler\\(',
    find(text) {
      const [, prefix] = (text.includes('new OpenAPIHandler(') && PREFIX.exec(text)) || []
      return prefix ? [{ prefix, on: PROCEDURES }] : []
    },
  },
}
