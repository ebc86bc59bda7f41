import type { Expression } from '../../program/code.ts'
import { ClassValue, FunctionValue, Library, Thing, type Value } from '../../program/values.ts'

/** The libraries whose functions and classes create routers: `express()`, `express.Router()`, `new Hono()`. */
const FRAMEWORKS = [
  'express',
  'express-promise-router',
  'ultimate-express',
  'hyper-express',
  '@feathersjs/express',
  '@feathersjs/koa',
  '@tinyhttp/app',
  'polka',
  'restify',
  'restify-router',
  'restana',
  'uWebSockets\\.js',
  'router',
  'find-my-way',
  'itty-router',
  'next-connect',
  'fastify',
  'hono',
  'hono/[a-z/-]+',
  '@hono/[a-z-]+',
  'elysia',
  'koa',
  'koa-router',
  '@koa/router',
  'koa-joi-router',
  '@hapi/hapi',
  'hapi',
  'h3',
  'oak',
  '@oak/oak',
  'https:[^\'"]*',
]
/** Modules of libraries that are routers themselves. */
const ROUTERS = ['@adonisjs/core/services/router', '@ioc:Adonis/Core/Route']
const METEOR = 'meteor/webapp'

/** Matches the names of these libraries, as an extended regular expression. */
export const ROUTING_LIBRARIES = [...FRAMEWORKS, ...ROUTERS, METEOR].join('|')

const CREATES =
  /^(?:default|Application|TemplatedApp|\w*(?:Router|Hono|Elysia|Koa|App|app)|[sS]erver|[fF]astify|FastifyInstance|[eE]xpress|H3|polka|koa|create(?:Server|App))$/
const IS_FRAMEWORK = new RegExp(`^(?:${FRAMEWORKS.join('|')})(?:\\.(\\w+))?$`)

/** Whether a module of a library is a router itself, or one of its values: `WebApp.handlers.get('/orders', list)` */
export const isSharedRouter = (name: string): boolean =>
  ROUTERS.includes(name) || (name.startsWith(METEOR) && /\.(?:handlers|(?:rawC|c)onnectHandlers)$/.test(name))

// Their methods send requests, read data or belong to pages.
const NO_ROUTERS =
  /^(?:axios|got|supertest|superagent|ky|nock|msw|undici|redis|ioredis|lru-cache|node-cache|lodash|chai|@?playwright|node-fetch|openapi-fetch|ofetch|vitest|jest|conf|config|nconf|react|vue|@angular|next|@tanstack|expo|svelte|@remix-run|wouter|@trpc|nuxt|@?moleculer)/
const ROUTER_TYPE = /\.(?:\w*Router|Express|Application|FastifyInstance|\w*Hono|Elysia|Server|Koa|App|IRoutes?|Polka)$/

/** Whether a name without a declaration is that of a framework. */
export const isFramework = (name: string) => /^(?:express|Router|\w*Hono|Elysia|Koa|[fF]astify)$/.test(name)

/** Whether a function or class of a library creates a router. */
export function createsRouter(name: string): boolean {
  if (isFramework(name) || name === '@nestjs/core.NestFactory.create') return true
  const [isKnown, member = 'default'] = IS_FRAMEWORK.exec(name) ?? []
  return isKnown ? CREATES.test(member) : /\.(?:\w+Router|createRouter)$/.test(name) && !NO_ROUTERS.test(name)
}

export const isClient = (name: string) => NO_ROUTERS.test(name)

/** Returns the library that a value or the base of its class is from. */
function libraryOf(value: Value, levels = 8): string | undefined {
  if (value instanceof Library) return value.name
  if (value instanceof Thing) return value.type && libraryOf(value.type, levels)
  if (!(value instanceof ClassValue) || levels === 0) return undefined
  for (const base of value.bases()) {
    const found = libraryOf(base, levels - 1)
    if (found !== undefined) return found
  }
  return undefined
}

/** Whether an object is a router; undefined if that isn't known. */
export function isRouter(on: Thing): boolean | undefined {
  if (on.router) return true
  const library = libraryOf(on)
  if (library === undefined) return undefined
  if (createsRouter(library)) return true
  return isClient(library) ? false : ROUTER_TYPE.test(library) || undefined
}

const NAMES_ROUTER =
  /^(?:app|api|router|routes?|server|fastify|instance|express|web|hono|\w*(?:App|Router|Routes|Server|Hono|Fastify))$/

/** Whether an object has a name as of a router. */
export const isNamedRouter = ({ name }: Thing) => NAMES_ROUTER.test(name.slice(name.lastIndexOf('.') + 1))

const NAMES_REQUEST = /^_*(?:req|request|ctx|context|c|event|res|response)$/

/** Whether a function gets a request. */
export function isRequestHandler(value: Value): value is FunctionValue {
  const first = value instanceof FunctionValue ? value.code.parameters[0]?.to : undefined
  return first?.is === 'name' && NAMES_REQUEST.test(first.name)
}

/** Whether a handler can't pass requests on. */
export const answersAll = (value: Value): boolean =>
  isRequestHandler(value) &&
  value.code.parameters.length < 3 &&
  !value.code.parameters.some(({ to }) => to.is === 'name' && /^_*next$/i.test(to.name))

/** Whether a handler always passes requests on: `(req, res, next) => { …; next() }`. */
export function passesOn(value: Value): boolean {
  const next = value instanceof FunctionValue ? value.code.parameters[2]?.to : undefined
  if (next?.is !== 'name') return false
  const last = (value as FunctionValue).code.body().at(-1)
  const called = last?.is === 'run' && last.value.is === 'call' ? last.value.callee : undefined
  return called?.is === 'name' && called.name === next.name
}

/** Whether a handler answers all requests with an error: `(req, res) => res.status(404).json({ error: 'Not found' })` */
export function rejectsAll(value: Value): boolean {
  const body = value instanceof FunctionValue ? value.code.body() : []
  return body.length > 0 && body.every((each) => (each.is === 'run' || each.is === 'return') && rejects(each.value))
}

const rejects = (code: Expression | undefined): boolean =>
  code?.is === 'call' &&
  (code.given.some(({ value }) => value.is === 'constant' && /^40[45]\b/.test(`${value.value}`)) ||
    // `ctx.throw(notFound())`
    (code.callee.is === 'member' && (code.callee.name === 'throw' || rejects(code.callee.of))))
