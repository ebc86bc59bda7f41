import type { ApiWriter, ExampleRoute } from '../../example-contract.ts'
import { serviceImports, serviceOf, text } from '../../example-text.ts'
import { indented } from './app.ts'

const RESOLVERS = 'src/resolvers.ts'
const ROOTS = ['Query', 'Mutation'] as const

const rootOf = ({ method }: ExampleRoute) => (method === 'GET' ? 'Query' : 'Mutation')

export const graphql: ApiWriter = {
  name: 'GraphQL',
  language: 'typescript',
  key: (route) => `${rootOf(route)}.${route.name}`,
  files(context) {
    const { routes } = context.spec
    const fields = (root: string, line: (route: ExampleRoute) => string) =>
      indented(routes.filter((route) => rootOf(route) === root).map(line))
    const types = ROOTS.map((root) =>
      [`type ${root} {`, ...fields(root, ({ name }) => `${name}: String`), '}'].join('\n'),
    )
    const resolvers = ROOTS.flatMap((root) => [
      `${root}: {`,
      ...fields(root, (route) => {
        const call = context.call(serviceOf(context, route))
        return `${route.name}: (_parent: unknown, input: Record<string, unknown>) => ${call},`
      }),
      '},',
    ])
    const services = serviceImports(context, RESOLVERS, routes)
    return new Map([
      ['src/schema.graphql', text(types.join('\n\n'))],
      [RESOLVERS, text(services, '', 'export const resolvers = {', indented(resolvers), '};')],
    ])
  },
}
