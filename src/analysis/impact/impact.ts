import type { Impact, ImpactedFile } from '../../../common/records/findings.ts'
import { usesCode } from '../calls/links.ts'
import { addNode, fileId, fileLabel } from '../reading/map.ts'
import { layerOf } from '../reading/roles.ts'
import { isEmpty, type Run } from '../reading/run.ts'
import { changedModules, goneFrom } from './changed-modules.ts'
import { impactOf } from './impact-of.ts'
import { directUsers, furtherUsers, passesOn } from './users.ts'
import { takenFrom } from './uses.ts'

const MOST_DRAWN = 16

/** Returns the unchanged files that use a changed one, breaking ones first, and adds some of them to the map. */
export function findImpacted(run: Run, isGenerated: (path: string) => boolean): ImpactedFile[] {
  const modules = changedModules(run, isGenerated)
  if (modules.length === 0) return []
  const names = modules.flatMap(({ symbols }) => [...symbols.keys()].filter((name) => name.length > 1))
  const taken = takenFrom(run, new Set(names), goneFrom(run, modules))
  const direct = directUsers(run, modules, taken)
  const further = furtherUsers(run, direct, taken)

  const changed = new Set(run.files.map(({ path }) => path))
  const symbols = new Map(modules.map((module) => [module.path, module.symbols]))
  const seeSymbols = run.findings.source('changed symbols', (path) => symbols.get(path))
  const layerAt = run.findings.source(
    'layer of a user',
    (path) => layerOf(run, path),
    // The text of the file is a dependency of its own.
    () => run.config.own.map(({ layer, match }) => `${layer} ${match}`),
  )
  const impacted = [...direct, ...further].flatMap(([path, used]) => {
    if (changed.has(path)) return []
    const imported = direct.get(path) ?? []
    const key = used.map((module) => `${module.path} ${module.file.layer} ${imported.includes(module)}`).join()
    return run.findings.keep(`impact on ${path} of ${key}`, (): ImpactedFile[] => {
      if (run.known(path, isEmpty)) return []
      for (const module of used) seeSymbols(module.path)
      const [layer, uses] = [layerAt(path), taken.usesIn(path)]
      return used.flatMap((module) => {
        const impact = impactOf(run, path, module, uses)
        const isOmitted = impact.kind === 'unaffected' && (!imported.includes(module) || passesOn(run, path, module))
        return isOmitted ? [] : { file: path, uses: module.file.path, layer, impact }
      })
    })
  })
  impacted.sort(byKind)
  draw(run, impacted)
  return impacted
}

const KINDS: readonly Impact['kind'][] = ['breaks', 'affected', 'unaffected']
const byKind = (a: ImpactedFile, b: ImpactedFile) => KINDS.indexOf(a.impact.kind) - KINDS.indexOf(b.impact.kind)

/** Adds the first importers of each kind to the map, alternating between the changed modules. */
function draw(run: Run, impacted: readonly ImpactedFile[]): void {
  const counts = new Map<string, number>()
  const turns = new Map<ImpactedFile, number>()
  for (const each of impacted) {
    const turn = counts.get(each.uses) ?? 0
    turns.set(each, turn)
    counts.set(each.uses, turn + 1)
  }
  const shown = impacted
    .filter(({ layer }) => layer !== 'test')
    .sort((a, b) => byKind(a, b) || turns.get(a)! - turns.get(b)!)
  let drawn = 0
  for (const { file, uses, layer, impact } of shown) {
    if (drawn === MOST_DRAWN) break
    // Affected files use the names that the change touches.
    if (impact.kind === 'unaffected' && !usesCode(run, file, uses)) continue
    drawn++
    const id = fileId(file)
    addNode(run, { id, type: 'file', layer, ...fileLabel(file), file, status: 'context', impact })
    run.edges.addEdge({ from: id, to: fileId(uses), kind: 'call' })
  }
}
