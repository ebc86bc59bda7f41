import type { ApiWriter } from '../../example-contract.ts'
import { serviceImports, serviceOf, text } from '../../example-text.ts'
import { indented } from './app.ts'

const ROUTER = 'src/trpc/router.ts'

export const trpc: ApiWriter = {
  name: 'tRPC',
  key: ({ method, name }) => `${method === 'GET' ? 'Query' : 'Mutation'} ${name}`,
  files(context) {
    const { routes } = context.spec
    const procedures = routes.map((route) => {
      const kind = route.method === 'GET' ? 'query' : 'mutation'
      return `${route.name}: publicProcedure.${kind}(({ input }) => ${context.call(serviceOf(context, route))}),`
    })
    const lines = [
      "import { publicProcedure, router } from './trpc.js';",
      ...serviceImports(context, ROUTER, routes),
      '',
      'export const appRouter = router({',
      ...indented(procedures),
      '});',
    ]
    return new Map([[ROUTER, text(lines)]])
  },
}
