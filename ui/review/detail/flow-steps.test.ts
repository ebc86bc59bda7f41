import { expect, test } from 'vitest'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapEdge, MapNode } from '../../../common/records/map.ts'
import { flowSteps, waysFrom } from './flow-steps.ts'

/** Builds a flow from text: "a>b" leads from a to b. Capital letters are effects. */
function steps(text: string) {
  const edges = text.split(' ').map((edge): MapEdge => {
    const [from, to] = edge.split('>') as [string, string]
    return { from, to, kind: 'call', fns: [] }
  })
  const ids = new Set(edges.flatMap(({ from, to }) => [from, to]))
  const nodes = [...ids].map((id) => ({ id, label: id, col: 0, type: id < 'a' ? 'sink' : 'file' }) as MapNode)
  return flowSteps({ nodes, edges, files: [] } as unknown as Analysis)({ nodes: ids, edges: new Set(edges.keys()) })
}

test('finds all effects below a node, also in cycles', () => {
  const flow = steps('a>b b>c c>a b>X c>Y d>a d>Z')
  const below = (id: string) =>
    flow
      .effectsBelow(id)
      .map((node) => node.id)
      .sort()
      .join('')
  expect(['a', 'b', 'c', 'd', 'X'].map(below)).toEqual(['XY', 'XY', 'XY', 'XYZ', ''])
  expect([...waysFrom('d', flow)].map(([id, way]) => `${id}:${way.join('')}`)).toEqual([
    'a:a',
    'Z:Z',
    'b:ab',
    'c:abc',
    'X:abX',
    'Y:abcY',
  ])
})
