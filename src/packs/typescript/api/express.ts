import type { MountPrefix, Pack } from '../../contract.ts'
import { declaredRoutes } from '../../shared/http.ts'
import { express as example } from '../examples/servers.ts'

const ROUTE = /(?:\b(?:app|router|routes)|Router)\.(?:get|post|put|patch|delete|all|route)\(\s*['"`]/
const RECEIVER = /app|router|routes|server|\w*(?:Router|App|Routes)/
// `const orders = Router()`: any name will do when the file shows what it holds.
const MADE = /\b(\w+)\s*(?::[^=\n]{1,80})?=\s*(?:new\s+)?(?:express(?:\.Router)?|Router|Hono|Koa)\s*(?:<[^()\n]*>)?\(/g

const receivers = (text: string): RegExp =>
  new RegExp([RECEIVER.source, ...Array.from(text.matchAll(MADE), ([, name]) => name)].join('|'))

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
  entries: (text) => declaredRoutes(text, receivers(text)),
  mounts: { ere: `\\.(use|route)\\([[:space:]]*['"\`]/`, find: mounts },
  example: { api: [example] },
}
