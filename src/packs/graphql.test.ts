import { expect, test } from 'vitest'
import { graphql, isSchemaFile, sdlFields, typeCount } from './graphql.ts'

const fields = (text: string, path = 'src/resolvers.ts') =>
  graphql
    .entries?.(text, path)
    .map(({ root, field, line, defLine }) => `${line} ${root}.${field} ${defLine ?? ''}`.trim())

test('finds the fields of resolver maps one level down', () => {
  const text = `export interface Resolvers {
  Query: {
    orders: Orders
  }
}
export const resolvers = {
  Mutation: {
    placeOrder: async (_, args) => {
      log: args
    },
    async cancel(_, { id }) {
    },
    tidy: () =>
      clean(all) {}
    ,
    ship: allowed(
      isUser,
      ship
    ),
    pay,
    limits: [1, 2],
    /*
    removed: () => 1,
    */
  },
  Order: {
    total: () => 1,
  },
}`
  expect(fields(text)).toEqual([
    '8 Mutation.placeOrder',
    '11 Mutation.cancel',
    '13 Mutation.tidy',
    '16 Mutation.ship',
    '20 Mutation.pay',
  ])
})

test('finds no resolvers in permissions', () => {
  expect(fields("import { shield } from 'graphql-shield'\nshield({\n  Query: {\n    me: isUser,\n  },\n})")).toEqual([])
})

test('treats a file with a single field as its handler', () => {
  expect(fields('import x\nbuilder.Query.orders()\n')).toEqual(['1 Query.orders 2'])
  expect(fields('', 'src/resolvers/Mutation/pay.ts')).toEqual(['1 Mutation.pay 1'])
})

test('reads the fields of the root types in a schema', () => {
  const text = `type Query {
  orders(
    first: Int
  ): [Order]
  """
  Returns (at most) one user.
  """
  me: User
}
type QueryPlan { cost: Int }
extend type Mutation @key(fields: "id") {
  pay(id: ID!): Order
}
input Paid { id: ID }`
  expect([...sdlFields(text)]).toEqual([
    [2, { root: 'Query', field: 'orders' }],
    [8, { root: 'Query', field: 'me' }],
    [12, { root: 'Mutation', field: 'pay' }],
  ])
  expect(typeCount(text)).toBe(3)
  expect(['api/schema.graphql', 'src/typeDefs.js', 'documents/a.gql', 'src/db.ts'].map(isSchemaFile)).toEqual([
    true,
    true,
    false,
    false,
  ])
})

test('reads the generated files from a configuration', () => {
  const config = `schema: ./schema.graphql
generates:
  ./src/gql/types.ts:
    plugins: [typescript]
  'schema.json':
  src/notes.txt:
`
  expect(graphql.generated?.outputs(config)).toEqual(['./src/gql/types.ts', 'schema.json'])
  expect(graphql.generated?.outputs('schema.json:')).toEqual([])
  expect(graphql.generated?.configs.test('web/.graphqlrc.yml')).toBe(true)
})
