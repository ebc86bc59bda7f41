import type { ExampleFiles, ExampleSpec } from '../../src/packs/example-contract.ts'
import { LANGUAGES, PACKS } from '../../src/packs/registry.ts'
import { scratchRepo } from './scratch.ts'

export const SHOP: ExampleSpec = {
  models: [
    { name: 'Order', table: 'orders', fields: ['status', 'total'] },
    { name: 'OrderItem', table: 'order_items', fields: ['sku'] },
    { name: 'Member', table: 'members', fields: ['points', 'tier'] },
  ],
  services: [
    { name: 'listOrders', module: 'orders', reads: ['Order', 'OrderItem'] },
    {
      name: 'placeOrder',
      module: 'orders',
      writes: [
        { model: 'Order', verb: 'insert' },
        { model: 'OrderItem', verb: 'insert' },
      ],
      external: 'pay.example.com',
      calls: ['earnPoints', 'listOrders'],
      enqueues: ['sendReceipt'],
    },
    { name: 'cancelOrder', module: 'orders', writes: [{ model: 'Order', verb: 'update' }], calls: ['earnPoints'] },
    { name: 'earnPoints', module: 'loyalty', reads: ['Member'], edits: [{ model: 'Member', field: 'points' }] },
  ],
  routes: [
    { name: 'listOrders', method: 'GET', path: '/orders', service: 'listOrders' },
    { name: 'placeOrder', method: 'POST', path: '/orders', service: 'placeOrder' },
    { name: 'cancelOrder', method: 'PATCH', path: '/orders/cancel', service: 'cancelOrder' },
    { name: 'earnPoints', method: 'POST', path: '/loyalty/points/earn', service: 'earnPoints' },
  ],
  jobs: [
    { name: 'sendReceipt', service: 'listOrders' },
    { name: 'expirePoints', service: 'earnPoints' },
  ],
}

/** Combinations of libraries in which each one with a sample occurs. */
export const STACKS = LANGUAGES.flatMap((language) => {
  const packs = PACKS.filter(({ id }) => id.startsWith(`${language.id}/`))
  const apis = PACKS.flatMap((pack) =>
    (pack.example?.api ?? []).filter((api) => api.language === language.id || packs.includes(pack)),
  )
  const clients = packs.flatMap(({ example }) => example?.data ?? [])
  const queues = packs.flatMap(({ example }) => example?.jobs ?? [])
  const turn = <T>(writers: readonly T[], index: number) => writers[index % writers.length] as T
  return Array.from({ length: Math.max(apis.length, clients.length, queues.length) }, (_, index) => ({
    language,
    api: turn(apis, index),
    data: turn(clients, index),
    jobs: turn(queues, index),
  }))
})
export type Stack = (typeof STACKS)[number]

/** Creates a repository with the shop written for one stack. */
export function exampleRepo({ language, ...writers }: Stack): { root: string; files: ExampleFiles } {
  const files = language.example.write(SHOP, writers)
  return { root: scratchRepo(Object.fromEntries(files)), files }
}
