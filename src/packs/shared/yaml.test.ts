import { expect, test } from 'vitest'
import { parseYaml } from './yaml.ts'

test('reads the usual forms of YAML', () => {
  const text = `---
# Orders
service: "orders#1" # with a comment
url: http://localhost:80/a#b
functions:
- name: list
  events:
    - http: GET /orders
    - httpApi: { path: '/orders/{id}', method: get, cors: true }
    -
      schedule: rate(1 hour)
- !Ref Show
text: |
  key: value
list: [1, 'it''s', [], ~]
folded: one
  two
empty:
last: {}
`
  expect(parseYaml(text)).toEqual({
    service: 'orders#1',
    url: 'http://localhost:80/a#b',
    functions: [
      {
        name: 'list',
        events: [
          { http: 'GET /orders' },
          { httpApi: { path: '/orders/{id}', method: 'get', cors: true } },
          { schedule: 'rate(1 hour)' },
        ],
      },
      'Show',
    ],
    text: 'key: value',
    list: [1, "it's", [], null],
    folded: 'one two',
    empty: null,
    last: {},
  })
})
