import type { MountPrefix, Pack } from '../../contract.ts'
import { declaredRoutes } from '../../shared/http.ts'
import { express as example } from '../examples/servers.ts'

const ROUTE = /(?:\b(?:app|router|routes)|Router)\.(?:get|post|put|patch|delete|all|route)\(\s*['"`]/
const RECEIVER = /app|router|routes|server|\w*(?:Router|App|Routes)/

// The last argument is the router; those before it are middleware.
const MOUNT =
  /\.(?:use|route)\(\s*['"`](\/[^'"`\n]*)['"`]\s*,\s*(?:[\w$.]+(?:\([^()\n]*\))?\s*,\s*)*(?:require\(\s*['"]([^'"\n]+)['"]\s*\)|([\w$]+)(?:\.routes\(\))?)\s*,?\s*\)/g

const mounts = (text: string): MountPrefix[] =>
  Array.from(text.matchAll(MOUNT), ([, prefix = '', module, name]) => (module ? { prefix, module } : { prefix, name }))

export const express: Pack = {
  id: 'typescript/api/express',
  name: 'Express',
  libraries: {
    express: ['Express', 'framework'],
    hono: ['Hono', 'framework'],
    koa: ['Koa', 'framework'],
    '@koa/router': ['Koa Router', 'framework'],
  },
  roles: [{ layer: 'entry', registers: ROUTE, imports: /^(?:express|hono(?:\/.+)?|koa|@koa\/router|koa-router)$/ }],
  entries: (text) => declaredRoutes(text, RECEIVER),
  mounts: { ere: `\\.(use|route)\\([[:space:]]*['"\`]/`, find: mounts },
  example: { api: [example] },
}
