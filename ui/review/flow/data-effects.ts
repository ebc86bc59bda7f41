import { changesTable, effectFacts, isEarlierCode, type KnownEffect } from '../../../common/effect-kinds.ts'
import { groupBy } from '../../../common/group-by.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { EffectOp } from '../../../common/records/findings.ts'
import { nodesById } from '../../core/change/change-index.ts'
import { joinFewAndMore, shortPath, unique } from '../../core/change/change-words.ts'
import { capitalize, compareNames, targetName } from '../../kit/pieces/text.ts'
import { addedLines } from './analysis-index.ts'

export interface DataEffects {
  writes: TableWrite[]
  reads: TableRead[]
  other: OtherEffect[]
}

export interface TableWrite {
  /** The id of the table's node. */
  id: string
  table: string
  group: 'new' | 'changed' | 'gone'
  /** The tone is `p` for something new and `m` for something removed. */
  parts: { text: string; tone: 'p' | 'm' | ''; tip?: string }[]
  /** The places in the code. A removed line has its earlier number. */
  locs: { file: string; line: number; isRemoved: boolean }[]
}

export interface TableRead {
  id: string
  name: string
  /** Whether the change removes all code that reads it. */
  gone: boolean
}

export interface OtherEffect {
  id: string
  name: string
  verb: string
  /** The short path of the file that causes it. */
  by: string
}

type Op = Pick<EffectOp, 'kind' | 'target' | 'verb' | 'label' | 'file' | 'line' | 'change' | 'isEdited'>

/** Functions that SQL allows instead of a table. */
const SQL_TABLE_FUNCTIONS =
  /^(unnest|generate_series|json_\w*|jsonb_\w*|array_\w*|string_to_array|regexp_\w*|lateral)$/i

/** With an atlas, only the repository's known tables count as tables. */
export function dataEffectsOfChange(analysis: Analysis, atlas: Atlas | null): DataEffects {
  const ops: Op[] = [
    ...analysis.ops,
    ...analysis.viaServices.flatMap((service) => service.ops.map((op) => ({ ...op, change: 'added' as const }))),
  ]
  const isTable = tableTest(ops, atlas)
  const nameOf = (target: string) => nodesById(analysis).get(`sink:${target}`)?.label ?? targetName(target)
  const effects: DataEffects = { writes: [], reads: [], other: otherEffects(ops, isTable) }
  for (const [target, uses] of groupBy(ops, (op) => op.target)) {
    if (!isTable(target)) continue
    const id = `sink:${target}`
    const writes = uses.filter((op) => changesTable(op.kind))
    if (writes.length > 0) effects.writes.push({ id, table: nameOf(target), ...tableChange(writes) })
    else if (uses.some((op) => op.kind === 'read'))
      effects.reads.push({ id, name: nameOf(target), gone: uses.every((op) => op.change === 'removed') })
  }
  effects.reads.sort((a, b) => compareNames(a.name, b.name))
  return effects
}

function tableTest(ops: readonly Op[], atlas: Atlas | null): (target: string) => boolean {
  const made = ops.filter((op) => op.kind === 'schema').map((op) => targetName(op.target))
  const known =
    atlas &&
    new Set([...atlas.tables.flatMap(({ key, name }) => [key, name]), ...made].map((name) => name.toLowerCase()))
  return (target) => {
    const key = targetName(target)
    if (!target.startsWith('table:') || key.includes('(') || key.startsWith('this.')) return false
    return !SQL_TABLE_FUNCTIONS.test(key) && (!known || known.has(key.toLowerCase()))
  }
}

const ROW_VERBS = [
  { word: 'inserts', verbs: ['INSERT', 'UPSERT'] },
  { word: 'updates', verbs: ['UPDATE', 'UPSERT'] },
  { word: 'deletes', verbs: ['DELETE'] },
]

function tableChange(writes: readonly Op[]): Pick<TableWrite, 'group' | 'parts' | 'locs'> {
  const changes = [schemaChange(writes), ...ROW_VERBS.map(({ word, verbs }) => rowChange(writes, word, verbs))]
  const parts = changes.filter((part) => part !== undefined)
  const all = (tone: string) => parts.every((part) => part.tone === tone)
  const has = (lead: string) => parts.some((part) => part.text.startsWith(lead))
  const isNew = has('New table') || (has('Now ') && all('p'))
  const group = isNew ? 'new' : has('No longer ') && all('m') ? 'gone' : 'changed'
  const places = writes
    .filter((op) => !isEarlierCode(op))
    .map(({ file, line, change }) => ({ file, line, isRemoved: change === 'removed' }))
  const lone = parts.length === 1 && has('Now ')
  return {
    group,
    parts: parts.map(({ text, ...part }, at) => ({
      text: at > 0 ? text.charAt(0).toLowerCase() + text.slice(1) : lone ? `${text} rows` : text,
      ...part,
    })),
    locs: [...new Map(places.map((place) => [Object.values(place).join(), place])).values()],
  }
}

function schemaChange(writes: readonly Op[]): TableWrite['parts'][number] | undefined {
  const changes = writes.filter((op) => op.kind === 'schema')
  if (changes.some((op) => op.verb.includes('CREATE') && op.change === 'added')) return { text: 'New table', tone: 'p' }
  if (changes.some((op) => op.verb.includes('DROP'))) return { text: 'Dropped', tone: 'm' }
  return changes.length > 0 ? { text: 'Schema changes', tone: '' } : undefined
}

function rowChange(writes: readonly Op[], word: string, verbs: string[]): TableWrite['parts'][number] | undefined {
  const uses = writes.filter((op) => op.kind === 'write' && verbs.includes(op.verb))
  if (uses.length === 0) return undefined
  const changes = new Set(uses.map((op) => op.change))
  if (changes.size === 2) {
    const tip = `It already ${word} rows here; the code that does is another now`
    return { text: `${capitalize(word)} differently`, tone: '', tip }
  }
  return changes.has('added') ? { text: `Now ${word}`, tone: 'p' } : { text: `No longer ${word}`, tone: 'm' }
}

function otherEffects(ops: readonly Op[], isTable: (target: string) => boolean): OtherEffect[] {
  const found = new Map<string, OtherEffect>()
  for (const { kind, target, verb, label, file } of ops) {
    const isMember = target.startsWith('table:this.')
    if (!isMember && (isTable(target) || effectFacts(kind).reaches === 'table')) continue
    const key = `${target} ${verb}`
    if (found.has(key)) continue
    const what = `${kind} ${verb.toLowerCase()}`.trim()
    found.set(key, { id: `sink:${target}`, name: label ?? targetName(target), verb: what, by: shortPath(file) })
  }
  return [...found.values()]
}

/** Effects without a verb are left out. */
const VERBS: Record<KnownEffect, string | null> = {
  write: 'writes',
  read: 'reads',
  external: 'calls',
  event: 'emits',
  schema: null,
  file: null,
  cache: null,
  env: null,
}

/** Describes the effects of nodes, such as "calls payments.example". `edgeIndices` limits them to some edges. */
export function effectPhrases(
  analysis: Analysis,
  nodeIds: Iterable<string>,
  edgeIndices?: ReadonlySet<number>,
): string[] {
  const nodes = nodesById(analysis)
  const from = new Set(nodeIds)
  const edges = analysis.edges.filter((edge, at) => from.has(edge.from) && (edgeIndices?.has(at) ?? true))
  return Object.entries(VERBS).flatMap(([kind, verb]) => {
    const targets = edges.filter((edge) => edge.kind === kind).flatMap((edge) => nodes.get(edge.to)?.label ?? [])
    const names = unique(targets)
    if (!verb || names.length === 0) return []
    return kind === 'write' && names.length > 1 ? `writes ${names.length} tables` : `${verb} ${joinFewAndMore(names)}`
  })
}

const COLUMNS_NAMED = 6
const COLUMN = /^"?([a-z_]\w*)"?\s+\w/i
const NO_COLUMN = /^(primary|constraint|unique|foreign|check)$/i

/** Names the columns that the change adds to a table. Empty if there are none. */
export function tableShapeLine(analysis: Analysis, table: string): string {
  const name = table.replace(/\W/g, '')
  if (!name) return ''
  const creates = new RegExp(String.raw`\bcreate\s+table\b.*\b${name}\b`, 'i')
  const alters = new RegExp(
    String.raw`\balter\s+table\s+\S*${name}\S*\s+add\s+(?:column\s+)?(?:if\s+not\s+exists\s+)?"?(\w+)"?\s+([\w()]+)`,
    'i',
  )
  for (const lines of addedLines(analysis).values()) {
    const texts = lines.map((line) => line.text)
    const columns = texts.flatMap((text, at) => (creates.test(text) ? columnsBelow(texts, at) : []))
    if (columns.length > 0) return `Columns: ${joinFewAndMore(columns, COLUMNS_NAMED)}`
    const added = texts.flatMap((text) => alters.exec(text) ?? []).slice(1, 3)
    if (added.length > 0) return `Adds ${added.join(' ')}`
  }
  return ''
}

function columnsBelow(texts: readonly string[], at: number): string[] {
  const body = texts.slice(at + 1)
  const end = body.findIndex((text) => text.startsWith(')'))
  return body.slice(0, end < 0 ? undefined : end).flatMap((text) => {
    const column = COLUMN.exec(text.trim())?.[1]
    return column && !NO_COLUMN.test(column) ? column : []
  })
}
