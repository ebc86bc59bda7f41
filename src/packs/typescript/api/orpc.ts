import type { Pack } from '../../contract.ts'

/** The router of all procedures with a path, which may be in any package. */
export const PROCEDURES = '@orpc'

// `new OpenAPIHandler(router)`, then `handler.handle(request, { prefix: '/api' })`
const PREFIX = /\.handle\([^;]{0,300}?\bprefix:\s*['"`](\/[^'"`\n]*)['"`]/

export const orpc: Pack = {
  id: 'typescript/api/orpc',
  name: 'oRPC',
  libraries: { '@orpc/server': ['oRPC', 'api'] },
  mounts: {
    ere: 'new OpenAPIHandler\\(',
    find(text) {
      const [, prefix] = (text.includes('new OpenAPIHandler(') && PREFIX.exec(text)) || []
      return prefix ? [{ prefix, on: PROCEDURES }] : []
    },
  },
}
