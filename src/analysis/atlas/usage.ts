import { dirname } from 'node:path/posix'
import type { Atlas, AtlasTable, TableUse } from '../../../common/records/atlas.ts'
import type { EffectKind, Layer } from '../../../common/records/profile.ts'
import { appliesTo, INSTANCES, languageOf } from '../../packs/registry.ts'
import { IGNORE } from '../../packs/shared/project.ts'
import { rulesOn } from '../effects/effects.ts'
import { fieldWrites } from '../effects/row-writes.ts'
import { tableKey } from '../effects/tables.ts'
import { NO_CODE_LINE } from '../reading/comment-lines.ts'
import type { AnalysisConfig } from '../reading/config.ts'
import { roleOf } from '../reading/roles.ts'

const CODE = /\.(?:tsx?|jsx?|mjs|cjs|py|rb|go)$/
const FILE_EXT =
  /\.(?:json|ya?ml|txt|md|csv|log|html?|[cm]?[jt]sx?|css|png|jpe?g|svg|pdf|zip|gz|tar|sql|xml|env|lock|toml|ini)$/i
const MOST_FOLDERS = 4
const ON_TABLES = new Set<EffectKind>(['read', 'write', 'schema'])

/** What a line of a file does, as an op rule tells it. */
interface Use {
  kind: EffectKind
  target: string
  verb: string
  line: number
  weak?: true
}

/** Adds to the tables who reads and writes them, and gives the other effects and the layers of the code. */
export function usageOf(
  paths: readonly string[],
  tables: readonly AtlasTable[],
  config: AnalysisConfig,
  read: (path: string) => string,
): Pick<Atlas, 'effects' | 'layers'> {
  const tableOf = tableFinder(tables)
  const effects = new Map<string, { kind: EffectKind; files: Set<string> }>()
  const layers = new Map<Layer, Map<string, number>>()
  for (const path of paths) {
    if (!CODE.test(path) || IGNORE.test(path) || roleOf(path, config, '') === 'test') continue
    const text = read(path)
    countIn(layers, roleOf(path, config, text), dirname(path))
    for (const { kind, target, verb, line, weak } of usesIn(path, text, config)) {
      const table = tableOf(target)
      if (table) addUse(kind === 'read' ? table.readers : table.writers, path, line, verb)
      else if (!weak && !ON_TABLES.has(kind) && namesAPlace(target)) {
        const effect = effects.get(target) ?? { kind, files: new Set() }
        effects.set(target, effect)
        effect.files.add(path)
      }
    }
  }
  return {
    effects: Array.from(effects, ([target, { kind, files }]) => ({ target, kind, files: [...files] })),
    layers: Array.from(layers, ([layer, folders]) => layerEntry(layer, folders)).sort((a, b) => b.files - a.files),
  }
}

/** What a file does, line by line, and then the fields that it sets on rows. */
function usesIn(path: string, text: string, { ops }: AnalysisConfig): Use[] {
  const { id, functions } = languageOf(path)
  const uses: Use[] = []
  for (const [at, line] of text.split('\n').entries()) {
    if (line === '' || NO_CODE_LINE.test(line)) continue
    for (const { rule, match } of rulesOn(line, ops, id)) {
      const { kind, weak } = rule
      if (kind !== 'env') uses.push({ kind, target: rule.target(match), verb: rule.verb(match), line: at + 1, weak })
    }
  }
  const fns = INSTANCES.some((rule) => appliesTo(rule, id)) ? functions(text) : []
  for (const { line, model } of fieldWrites(text, fns, id))
    uses.push({ kind: 'write', target: `table:${model}`, verb: 'UPDATE', line })
  return uses
}

/** Gives the table of a target, found by any of its names. */
function tableFinder(tables: readonly AtlasTable[]): (target: string) => AtlasTable | undefined {
  const named = new Map(tables.map((table) => [table.key, table]))
  for (const table of tables)
    for (const alias of table.aliases ?? []) if (!named.has(tableKey(alias))) named.set(tableKey(alias), table)
  return (target) => (target.startsWith('table:') ? named.get(tableKey(target.slice('table:'.length))) : undefined)
}

/** Files come one after the other, so that the last use is the only one that may be this file's. */
function addUse(uses: TableUse[], file: string, line: number, verb: string): void {
  const last = uses.at(-1)
  if (last?.file !== file) uses.push({ file, line, verbs: [verb] })
  else if (!last.verbs.includes(verb)) last.verbs.push(verb)
}

/** Whether a target says where, and doesn't only name a variable. */
function namesAPlace(target: string): boolean {
  const [kind, ...rest] = target.split(':')
  const name = rest.join(':')
  if (kind === 'file') return name.includes('/') || FILE_EXT.test(name)
  return kind !== 'http' || name !== 'external'
}

function countIn(layers: Map<Layer, Map<string, number>>, layer: Layer, folder: string): void {
  const folders = layers.get(layer) ?? new Map<string, number>()
  layers.set(layer, folders)
  folders.set(folder, (folders.get(folder) ?? 0) + 1)
}

function layerEntry(layer: Layer, folders: ReadonlyMap<string, number>): Atlas['layers'][number] {
  const dirs = Array.from(folders, ([dir, files]) => ({ dir, files })).sort((a, b) => b.files - a.files)
  return { layer, files: dirs.reduce((sum, { files }) => sum + files, 0), dirs: dirs.slice(0, MOST_FOLDERS) }
}
