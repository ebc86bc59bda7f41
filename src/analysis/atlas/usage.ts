import { dirname } from 'node:path/posix'
import { effectFacts } from '../../../common/effect-kinds.ts'
import type { Atlas, AtlasTable, TableUse } from '../../../common/records/atlas.ts'
import type { EffectKind, Layer } from '../../../common/records/profile.ts'
import type { FindIn } from '../../git/files/committed-files.ts'
import type { OpRule } from '../../packs/contract.ts'
import { LANGUAGES, languageOf } from '../../packs/registry.ts'
import { appliedPart } from '../../packs/shared/migrations.ts'
import { PatternSearch } from '../../packs/shared/pattern-search.ts'
import { VENDORED } from '../../packs/shared/project.ts'
import { rulesFor, rulesOn } from '../effects/effects.ts'
import { rowWrites } from '../effects/row-writes.ts'
import { classesHeld, keysOfModel, tableKey } from '../effects/tables.ts'
import { roleOf } from '../reading/roles.ts'
import type { AnalysisConfig } from '../rules/config.ts'
import { NO_CODE_LINE } from '../text/comment-lines.ts'
import { continuedLines } from '../text/continued.ts'

const CODE = /\.(?:tsx?|jsx?|mjs|cjs|py|rb|go)$/
/** Named queries that the code loads. */
const QUERIES = /^(?!.*(?:migrat|schema|seed|dump|init)).*\.sql$/i
const SCHEMA = /\b(?:CREATE|ALTER)\s+TABLE\b/i
const FILE_EXT =
  /\.(?:json|ya?ml|txt|md|csv|log|html?|[cm]?[jt]sx?|css|png|jpe?g|svg|pdf|zip|gz|tar|sql|xml|env|lock|toml|ini)$/i
/** The names of variables with a message or a key, whose value isn't known. */
const ANY_VALUE =
  /^(?:args|body|data|e|ev|event|id|item|job|key|message|msg|name|params|payload|state|task|topic|value)$/i
const MOST_FOLDERS = 4

interface Use {
  kind: EffectKind
  target: string
  verb: string
  line: number
  weak?: OpRule['weak']
  /** If the target is a variable: the classes whose objects it may hold. */
  classes?: string[]
}

interface Found {
  layer: Layer
  uses: Use[]
}

/** Adds the readers and writers to `tables`, and returns the other effects and the layers of the code. */
export function usageOf(
  paths: readonly string[],
  tables: readonly AtlasTable[],
  config: AnalysisConfig,
  find: FindIn,
): Pick<Atlas, 'effects' | 'layers'> {
  const tableOf = tableFinder(tables)
  const effects = new Map<string, { kind: EffectKind; files: Set<string> }>()
  const layers = new Map<Layer, Map<string, number>>()
  const code = paths.filter(
    (path) => (CODE.test(path) || QUERIES.test(path)) && !VENDORED.test(path) && roleOf(path, config, '') !== 'test',
  )
  const found = findEach(code, config, find)
  for (const path of code) {
    const { layer, uses } = found.get(path)!
    if (CODE.test(path))
      countIn(layers, config.own.find(({ match }) => match.test(path))?.layer ?? layer, dirname(path))
    for (const { kind, target, verb, line, weak, classes = [] } of uses) {
      const table = tableOf(target) ?? classes.map((name) => tableOf(`table:${name}`)).find(Boolean)
      if (typeof weak === 'string' && !table?.sources.some(({ source }) => source === weak)) continue
      if (table) addUse(effectFacts(kind).does === 'reads' ? table.readers : table.writers, path, line, verb)
      else if (!weak && effectFacts(kind).reaches !== 'table' && namesAPlace(target)) {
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

/** Returns the layer and effects of each file, by path. `goesBy` identifies rules that depend on the repository. */
function findEach(paths: readonly string[], config: AnalysisConfig, find: FindIn): Map<string, Found> {
  const found = new Map<string, Found>()
  for (const { id } of LANGUAGES) {
    const own = paths.filter((path) => languageOf(path).id === id)
    if (own.length === 0) continue
    const rules = config.ops[id].flatMap(({ goesBy }) => goesBy?.() ?? [])
    const search = new PatternSearch(config.ops[id].map(({ re }) => re))
    const each = find(own, `uses ${rules.join()}`, (text, path) => ({
      layer: roleOf(path, { own: [] }, text),
      uses: usesIn(path, appliedPart(text, path), config, search),
    }))
    for (const [at, path] of own.entries()) found.set(path, each[at]!)
  }
  return found
}

/** Returns the effects of a file by line, followed by its writes through row objects. */
function usesIn(path: string, text: string, { ops }: AnalysisConfig, search: PatternSearch<OpRule['re']>): Use[] {
  if (QUERIES.test(path) && SCHEMA.test(text)) return []
  const { id, functions } = languageOf(path)
  const uses: Use[] = []
  const lines = search.possibleLines(continuedLines(text).join('\n'))
  const patterns = new Set(lines.flatMap((line) => line.patterns))
  const possible = ops[id].filter(({ re }) => patterns.has(re))
  const rules = rulesFor(path, text, possible)
  const known = new Map<string, string[]>()
  const classesIn = (variable: string) => {
    const classes = known.get(variable) ?? classesHeld(variable, text)
    known.set(variable, classes)
    return classes
  }
  for (const { at, text: line } of lines) {
    if (NO_CODE_LINE.test(line)) continue
    for (const { rule, match } of rulesOn(line, rules)) {
      const { kind, weak } = rule
      if (effectFacts(kind).reaches === 'setting') continue
      const target = rule.target(match)
      const classes = weak && target.startsWith('table:') ? classesIn(target.slice('table:'.length)) : []
      uses.push({ kind, target, verb: rule.verb(match), line: at + 1, weak, ...(classes.length > 0 && { classes }) })
    }
  }
  for (const { line, model, verb } of rowWrites(text, () => functions(text), id))
    uses.push({ kind: 'write', target: `table:${model}`, verb, line })
  return uses
}

/** Returns a function that finds the table of a target by its name or an alias. */
function tableFinder(tables: readonly AtlasTable[]): (target: string) => AtlasTable | undefined {
  const named = new Map(tables.map((table) => [table.key, table]))
  for (const table of tables)
    for (const alias of table.aliases ?? []) if (!named.has(tableKey(alias))) named.set(tableKey(alias), table)
  return (target) =>
    target.startsWith('table:')
      ? keysOfModel(target.slice('table:'.length)).flatMap((key) => named.get(key) ?? [])[0]
      : undefined
}

/** Uses are added file by file, so only the last entry can belong to this file. */
function addUse(uses: TableUse[], file: string, line: number, verb: string): void {
  const last = uses.at(-1)
  if (last?.file !== file) uses.push({ file, line, verbs: [verb] })
  else if (!last.verbs.includes(verb)) last.verbs.push(verb)
}

/** Whether a target is an actual place, not just the name of a variable. */
function namesAPlace(target: string): boolean {
  const [kind, ...rest] = target.split(':')
  const name = rest.join(':')
  if (kind === 'file') return name.includes('/') || FILE_EXT.test(name)
  if (kind === 'event' || kind === 'cache') return !ANY_VALUE.test(name)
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
