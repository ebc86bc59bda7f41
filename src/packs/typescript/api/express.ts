import type { Pack } from '../../contract.ts'
import { express as example } from '../examples/servers.ts'

// `(req, res) =>`, `list(req: Request<Id, Order>, res: Response) {`
const TYPE = String.raw`(?:\s*:[^,()<]+(?:<[^()]{1,300}?>)?)?`
const TAKES_REQUEST = new RegExp(
  String.raw`\(\s*(?:[\w$]+${TYPE},\s*){0,3}_?req(?:uest)?\b${TYPE},\s*_?res(?:ponse)?\b${TYPE}(?:,[^()]*)?\)\s*(?::[^={]{1,100})?(?:=>|\{)`,
)
// `res.json(orders)`, `send(res, orders)`, `next()`. Helpers only pass both on: `getSession(req, res)`.
const ANSWERS = /\bres(?:ponse)?\s*[?!]?\.\s*\w+\s*(?:\(|=(?!=))|\(\s*res(?:ponse)?\s*[,)]|\bnext\(/
const HANDLES = new RegExp(
  String.raw`${TAKES_REQUEST.source}(?=[\s\S]{0,3000}?(?:${ANSWERS.source}))|\bctx\.(?:body|status)\s*=[^=]`,
)
const MAKER = '(?:express(?:\\.Router)?|(?:\\w+\\.)?Router|\\w*Hono|Koa|Elysia)'
// `router.get('/orders', …)`, `const orders = Router()`, then `orders.get('/', …)`, `new Elysia().get('/orders', …)`
const ROUTE = new RegExp(
  `(?:\\b(?:app|router|routes)|Router|=(?<=\\b(\\w+)\\s*=)\\s*(?:[\\w.]+\\s*=\\s*)?${MAKER}\\([\\s\\S]{0,3000}?\\b\\1|\\bnew\\s+(?:Elysia|\\w*Hono)\\([\\s\\S]{0,3000}?\\)\\s*)\\.(?:(?:get|post|put|patch|delete|all)(?:Async)?|route)\\(\\s*\\[?\\s*['"\`]`,
)
// `app.listen(3000)`, `serve({ fetch: app.fetch, port })`. Mocks of a server have no port: `server.listen()`.
const STARTS =
  /(?<![\w$])(?!mock)(?:api|app|server|fastify|\w+(?:App|Server))\.listen\((?!\s*(?:\)|\{\s*onUnhandled))|(?<![\w$.])(?:(?:Bun|Deno)\.)?serve\(\s*(?:app\b|\{[^{}]{0,300}?\bfetch\b)/

export const express: Pack = {
  id: 'typescript/api/express',
  name: 'Express',
  libraries: {
    express: ['Express', 'framework'],
    hono: ['Hono', 'framework'],
    elysia: ['Elysia', 'framework'],
    koa: ['Koa', 'framework'],
    '@koa/router': ['Koa Router', 'framework'],
  },
  roles: [
    {
      layer: 'entry',
      registers: ROUTE,
      handles: HANDLES,
      imports: /^(?:express|elysia|hono(?:\/.+)?|@hono\/zod-openapi|koa|@koa\/router|koa-router)$/,
    },
    // Hono: `(c: Context) => c.json(orders)`
    { layer: 'entry', handles: /\(\s*c\s*:\s*Context\b[^()]*\)[\s\S]{0,3000}?\bc\.(?:body|html|json|redirect|text)\(/ },
    { layer: 'entry', registers: STARTS },
    // Middleware may leave the answer to others.
    { layer: 'entry', uses: TAKES_REQUEST },
    // `module.exports = (app) => {`, `getOrders(app)`
    { layer: 'entry', uses: /\(\s*(?:app|router|server)\s*[,)]/ },
    // Hapi: `{ method: 'GET', path: '/orders', handler }`
    {
      layer: 'entry',
      registers:
        /\bserver\.route\(|\bmethod:\s*['"](?:GET|POST|PUT|PATCH|DELETE|\*)['"],\s*path:\s*['"`]\/(?=[\s\S]{0,3000}?\bhandler\b)/,
    },
    // Commander
    {
      layer: 'entry',
      registers:
        /\bnew\s+Command\(\s*(?:['"][\w-]+['"]\s*)?\)\s*\.|['"]commander['"](?=[\s\S]{0,3000}?\bnew\s+Command\()/,
    },
  ],
  example: { api: [example] },
}
