import { groupBy } from '../../../../common/group-by.ts'
import type { ApiWriter, ExampleContext, ExampleRoute } from '../../example-contract.ts'
import { serviceImports, serviceOf, text } from '../../example-text.ts'
import { indented } from './app.ts'

const REQUEST = '{ request }: { request: Request }'

type FileRouter = {
  name: string
  file(path: string): string
  handler(route: ExampleRoute, call: string): { declaration: string; answer: string }
  ending?: readonly string[]
}

function fileRouter({ name, file, handler, ending = [] }: FileRouter): ApiWriter {
  const lines = (context: ExampleContext, route: ExampleRoute) => {
    const { declaration, answer } = handler(route, context.call(serviceOf(context, route)))
    const input = route.method === 'GET' ? '{}' : 'await request.json()'
    return [
      `export async function ${declaration} {`,
      ...indented([`const input = ${input};`, `return ${answer};`]),
      '}',
      '',
    ]
  }
  return {
    name,
    files: (context) =>
      new Map(
        [...groupBy(context.spec.routes, ({ path }) => path)].map(([path, routes]) => [
          file(path),
          text(
            serviceImports(context, file(path), routes),
            '',
            routes.flatMap((route) => lines(context, route)),
            ending,
          ),
        ]),
      ),
  }
}

export const nextjs = fileRouter({
  name: 'Next.js',
  file: (path) => `app${path}/route.ts`,
  handler: ({ method }, call) => ({
    declaration: `${method}(request: Request)`,
    answer: `Response.json(await ${call})`,
  }),
})

export const remix = fileRouter({
  name: 'Remix',
  file: (path) => `app/routes/${path.slice(1).replaceAll('/', '.')}.tsx`,
  handler: ({ method }, call) => ({
    declaration: method === 'GET' ? 'loader()' : `action(${REQUEST})`,
    answer: call,
  }),
  ending: ['export default function Page() {', '  return null;', '}'],
})

export const sveltekit = fileRouter({
  name: 'SvelteKit',
  file: (path) => `src/routes${path}/+server.ts`,
  handler: ({ method }, call) => ({
    declaration: `${method}(${REQUEST})`,
    answer: `new Response(JSON.stringify(await ${call}))`,
  }),
})
