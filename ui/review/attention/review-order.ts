import type { Analysis } from '../../../common/records/analysis.ts'
import type { Layer } from '../../../common/records/profile.ts'
import { compareNames } from '../../kit/pieces/text.ts'
import { isGenerated } from '../../kit/pieces/vocabulary.ts'

const TEST_PATH = /\.(test|spec)\.[cm]?[jt]sx?$|(^|\/)(__tests__|e2e|tests?)\//

/** Whether a file is sorted last, with the tests. The "Test" label has a narrower rule. */
export function isTestForOrder(path: string, layer: Layer): boolean {
  return layer === 'test' || TEST_PATH.test(path)
}

/**
 * Returns the changed files in reading order: as in the story or else on the map, then other files, plumbing and tests.
 * Generated and binary files are left out. `positions` are those of the map's nodes, by id.
 */
export function reviewOrder(
  { files, nodes, storyline }: Pick<Analysis, 'files' | 'nodes' | 'storyline'>,
  story: readonly string[],
  positions: ReadonlyMap<string, { y: number }>,
): string[] {
  const groups = { main: new Set<string>(), plumbing: [] as string[], tests: [] as string[] }
  for (const file of files) {
    const { path, layer, binary } = file
    if (binary || isGenerated(file)) continue
    if (isTestForOrder(path, layer)) groups.tests.push(path)
    else if (storyline.tiers[path] === 'plumbing') groups.plumbing.push(path)
    else groups.main.add(path)
  }
  const told = (story.length > 0 ? story : mapOrder(nodes, positions)).filter((path) => groups.main.has(path))
  const first = new Set(told)
  const rest = [...groups.main].filter((path) => !first.has(path))
  return [...first, ...[rest, groups.plumbing, groups.tests].flatMap((paths) => paths.sort(compareNames))]
}

function mapOrder(nodes: Analysis['nodes'], positions: ReadonlyMap<string, { y: number }>): string[] {
  const files = nodes.filter((node) => node.type === 'file').filter((node) => node.status !== 'context')
  const top = (id: string) => positions.get(id)?.y ?? 0
  return files
    .sort((a, b) => (a.col ?? 9) - (b.col ?? 9) || top(a.id) - top(b.id) || compareNames(a.label, b.label))
    .map((node) => node.file)
}
