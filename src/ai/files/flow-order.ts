import { groupBy } from '../../../common/group-by.ts'
import { oncePer } from '../../../common/once.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { EntryNode, MapNode } from '../../../common/records/map.ts'
import type { AffectedItem } from '../../../common/records/story.ts'
import { fileId } from '../../analysis/reading/map.ts'

const NO_COLUMN = 9
const UNRANKED = 999

const FAR = 3
const MOST_ITEMS = 40
// A file with more callers is a registry or an index, and doesn't spread the effects of a change.
const MOST_CALLERS = 5

/** Returns the changed files in flow order: first all that one entry point reaches, then those of the next one. */
export const flowOrder = oncePer((analysis: Analysis): readonly string[] => {
  const { nodes, edges, files, storyline } = analysis
  const paths = new Map(files.map(({ path }) => [fileId(path), path]))
  const columns = new Map(nodes.map(({ id, col }) => [id, col ?? NO_COLUMN]))
  const columnOf = (id: string) => columns.get(id) ?? NO_COLUMN
  const targets = groupBy(edges, ({ from }) => from)

  const used = new Set(edges.map(({ to }) => to))
  const screens = nodes.filter(
    ({ type, layer, id }) => type === 'file' && layer === 'ui' && paths.has(id) && !used.has(id),
  )
  const ranks = new Map(storyline.entries.map((key, at) => [`op:${key}`, at]))
  const rankOf = ({ id }: MapNode) => ranks.get(id) ?? UNRANKED
  const entries = nodes.filter(({ type }) => type === 'entry').sort((a, b) => rankOf(a) - rankOf(b))

  const seen = new Set<string>()
  for (const start of [...screens, ...entries]) {
    const queue = [start.id]
    for (const id of queue) {
      if (seen.has(id)) continue
      seen.add(id)
      const next = (targets.get(id) ?? []).map(({ to }) => to)
      queue.push(...next.sort((a, b) => columnOf(a) - columnOf(b)))
    }
  }
  const reached = [...seen].filter((id) => paths.has(id))
  const others = [...paths.keys()]
    .filter((id) => !seen.has(id))
    .sort((a, b) => columnOf(a) - columnOf(b) || a.localeCompare(b))
  const order = [...reached, ...others].map((id) => paths.get(id)!)
  const isPlumbing = (path: string) => storyline.tiers[path] === 'plumbing'
  return [...order.filter((path) => !isPlumbing(path)), ...order.filter(isPlumbing)]
})

const reachOf = oncePer(({ nodes, edges }: Analysis) => ({
  nodes: new Map(nodes.map((node) => [node.id, node])),
  callers: groupBy(
    edges.filter(({ kind, from, to }) => kind === 'call' && from !== to),
    ({ to }) => to,
  ),
  targets: groupBy(edges, ({ from }) => from),
}))

/** Returns what a change to a file affects: its direct and indirect callers, and the effects that it has. */
export function affectsOf(analysis: Analysis, path: string): AffectedItem[] {
  const { nodes, callers, targets } = reachOf(analysis)
  const callersOf = (id: string) => (callers.get(id) ?? []).map(({ from }) => from)
  const id = fileId(path)
  const items = new Map<string, AffectedItem>()
  const seen = new Set([id])
  let ring = callersOf(id)
  for (let nth = 0; nth < FAR && items.size < MOST_ITEMS; nth++) {
    const next: string[] = []
    for (const caller of ring) {
      if (seen.has(caller)) continue
      seen.add(caller)
      const node = nodes.get(caller)
      if (node && node.type !== 'sink') items.set(caller, itemOf(node, nth === 0))
      const further = callersOf(caller)
      if (further.length <= MOST_CALLERS) next.push(...further)
    }
    ring = next
  }
  for (const { to } of targets.get(id) ?? []) {
    const node = nodes.get(to)
    if (node?.type === 'sink') items.set(to, { id: to, label: node.label, direct: true, kind: 'effect' })
  }
  return [...items.values()]
}

function itemOf(node: Exclude<MapNode, { type: 'sink' }>, direct: boolean): AffectedItem {
  const isEntry = node.type === 'entry'
  return { id: node.id, label: isEntry ? entryLabel(node) : node.label, direct, kind: isEntry ? 'entry' : 'file' }
}

function entryLabel({ api, root, label }: EntryNode): string {
  if (api === 'http') return `${root} ${label}`
  return api ? label : `${root}.${label}`
}
