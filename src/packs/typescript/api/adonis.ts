import type { EntryDefinition, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { pathIn } from '../../shared/path-values.ts'
import { placesIn } from './router-calls.ts'

const ROUTES = [
  ['GET', ''],
  ['POST', ''],
  ['GET', ':id'],
  ['PUT', ':id'],
  ['PATCH', ':id'],
  ['DELETE', ':id'],
] as const
/** Routes for pages with a form. */
const FORMS = [
  ['GET', 'create'],
  ['GET', ':id/edit'],
] as const

/** Reads `router.resource('orders', OrdersController).apiOnly()`. The Express pack reads all other routes. */
function entries(text: string): EntryDefinition[] {
  if (!text.includes('.resource(')) return []
  const placeOf = placesIn(text)
  const calls = methodCalls(text)
  return calls.flatMap((call) => {
    const { method, args, owner, start, line } = call
    const isRoute = method === 'resource' && /controller/i.test(args[1] ?? '')
    const path = isRoute ? pathIn(text, args[0]) : undefined
    if (path === undefined) return []
    const hasForms = !calls.some((other) => other.method === 'apiOnly' && other.before.includes(call))
    const { on, under } = placeOf(owner, start)
    return [...ROUTES, ...(hasForms ? FORMS : [])].map(([root, below]) => {
      return { api: 'http' as const, root, field: joinPath(under, path, below), line, on }
    })
  })
}

export const adonis: Pack = {
  id: 'typescript/api/adonis',
  name: 'AdonisJS',
  libraries: { '@adonisjs/core': ['AdonisJS', 'framework'] },
  entries,
}
