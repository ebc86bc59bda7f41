import { effectFacts } from '../../../common/effect-kinds.ts'
import type { ServiceCall, ServiceOp } from '../../../common/records/findings.ts'
import type { FunctionRef } from '../../../common/records/map.ts'
import { addOnce } from '../../base/add-once.ts'
import type { FileList } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { addNode, fileId, fileLabel, sinkId } from '../reading/map.ts'
import type { Run } from '../reading/run.ts'
import type { AnalysisConfig } from '../rules/config.ts'
import { NO_CODE_LINE } from '../text/comment-lines.ts'
import { expression } from '../text/expression.ts'
import { importedNames } from '../text/imported-names.ts'
import { enclosingFn, quoteLine } from '../text/lines.ts'
import { readSource } from '../text/source-text.ts'
import { detectOps, rulesFor } from './effects.ts'
import { rowWrites } from './row-writes.ts'
import { sinkNode } from './sinks.ts'
import { isKnownTable, isTable, type TableNames, tableRef } from './tables.ts'

/** The container through which an application accesses its services. */
export interface ServiceRegistry {
  /** Equal for registries with the same content. */
  id: string
  /** By service name: the file that implements it. */
  byName: ReadonlyMap<string, string>
  /** Matches each call in a text, with the name of the service in group 1 and the method in group 2. */
  call: RegExp
}

const MOST_SERVICES = 8
const MOST_SINKS = 12
const MOST_TABLES = 3

const MEMBER = /^[ \t]*([\w$]+)\??[ \t]*:[ \t]*([\w$]+)(?:<.*>)?[ \t]*;?\s*$/

/** Reads the registry from the worktree; null if the configuration names none. */
export function serviceRegistry(
  repo: string,
  { services }: Pick<AnalysisConfig, 'services'>,
  files: FileList,
): ServiceRegistry | null {
  if (!services) return null
  const text = readSource(repo, services.registry)
  const { resolve } = languageOf(services.registry)
  const types = new Map<string, string>()
  for (const { local, name, specifier } of importedNames(text)) {
    const file = name && resolve(services.registry, specifier, files, repo)
    if (file) types.set(local, file)
  }
  const members = text.split('\n').flatMap((line): [string, string][] => {
    const [, member = '', type = ''] = MEMBER.exec(line) ?? []
    const file = types.get(type)
    return file ? [[member, file]] : []
  })
  const call = expression(services.call ?? 'services\\.(\\w+)\\.(\\w+)\\(', 'g')
  return { id: JSON.stringify([members, call.source]), byName: new Map(members), call }
}

export function serviceCalls(text: string, registry: ServiceRegistry | null): Required<FunctionRef>[] {
  if (!registry) return []
  return Array.from(text.matchAll(registry.call)).flatMap(([, service = '', fn = '']) => {
    const file = registry.byName.get(service)
    return file && fn ? { file, fn, service } : []
  })
}

/** Returns the unchanged services that the change calls, and adds the first ones with their effects to the map. */
export function followServices(run: Run, registry: ServiceRegistry | null, tables: TableNames): ServiceCall[] {
  const called = new Map<string, ServiceCall>()
  for (const { path, layer, content } of run.reviewed) {
    if (layer === 'schema') continue
    for (const { file, fn, service } of serviceCalls(content, registry)) {
      if (run.reviewedAt.has(file)) continue
      const record = called.get(file) ?? { service, file, fns: [], callers: [], ops: [] }
      called.set(file, record)
      addOnce(record.fns, fn)
      addOnce(record.callers, path)
    }
  }
  const services = [...called.values()]
  for (const service of services.slice(0, MOST_SERVICES)) {
    const text = run.textOf(service.file)
    service.ops = serviceOps(service, text, run.config, tables)
    drawService(run, service, text)
    drawSinks(run, service)
  }
  return services
}

/** Returns the effects of the called methods, except for reads. */
function serviceOps(
  { file, fns: called }: Pick<ServiceCall, 'file' | 'fns'>,
  text: string,
  { ops: all }: Pick<AnalysisConfig, 'ops'>,
  tables: TableNames,
): ServiceOp[] {
  const language = languageOf(file)
  const fns = language.functions(text)
  const lines = text.split('\n')
  const rules = rulesFor(file, text, all[language.id])
  const ops = new Map<string, ServiceOp>()
  const add = (op: Omit<ServiceOp, 'file' | 'code'>) => {
    const key = [op.target, op.verb, op.fn].join('\0')
    if (!ops.has(key)) ops.set(key, { ...op, file, code: quoteLine(lines[op.line - 1] ?? '') })
  }
  for (const [at, line] of lines.entries()) {
    const fn = enclosingFn(fns, at + 1)
    if (!fn || !called.includes(fn) || NO_CODE_LINE.test(line)) continue
    for (const { kind, target: found, verb, guessed, weak } of detectOps(line, rules)) {
      if (effectFacts(kind).does === 'reads') continue
      const name = found.slice(found.indexOf(':') + 1)
      const isTableTarget = found.startsWith('table:')
      const { target, label } = isTableTarget ? tableRef(name, text, tables) : { target: found, label: name }
      if ((guessed && !isTable(target, tables)) || (weak && !isKnownTable(target, tables, weak))) continue
      add({ kind, target, label, verb, fn, line: at + 1 })
    }
  }
  for (const { line, model, fn, verb } of rowWrites(text, () => fns, language.id)) {
    const { target, label } = tableRef(model, text, tables)
    if (called.includes(fn) && isKnownTable(target, tables)) add({ kind: 'write', target, label, verb, fn, line })
  }
  return [...ops.values()]
}

function drawService(run: Run, { service, file, fns, callers }: ServiceCall, text: string): void {
  const fnNames = languageOf(file)
    .functions(text)
    .map(({ name }) => name)
  const { sub } = fileLabel(file)
  addNode(run, {
    id: fileId(file),
    type: 'file',
    layer: 'service',
    label: `services.${service}`,
    sub,
    file,
    status: 'context',
    fnNames,
  })
  for (const caller of callers) {
    const edge = run.edges.addEdge({ from: fileId(caller), to: fileId(file), kind: 'call' })
    addOnce(edge.fns, ...fns)
    run.edges.addCalls(edge, run.reviewedAt.get(caller)?.callPairs?.byFile.get(file) ?? [])
  }
}

/** Combines many tables into a single node, so that one service doesn't fill the map. */
function drawSinks(run: Run, { service, file, ops }: ServiceCall): void {
  const onTables = ops.filter(({ target }) => target.startsWith('table:'))
  const labels = new Map(onTables.map(({ target, label }) => [target, label]))
  const grouped = labels.size > MOST_TABLES
  const from = fileId(file)
  if (grouped) {
    const id = sinkId(`group:${service}`)
    const tables = [...labels.values()]
    const sub = tables.slice(0, MOST_TABLES).join(', ')
    const label = `${tables.length} tables`
    const look = { type: 'sink', sinkKind: 'table', layer: 'sink', status: 'context' } as const
    addNode(run, { id, ...look, label, sub: `${sub}…`, tables })
    for (const { verb } of onTables) run.edges.addEdge({ from, to: id, kind: 'write', label: verb, indirect: true })
  }
  const single = grouped ? ops.filter((op) => !onTables.includes(op)) : ops
  for (const { kind, target, label, verb, fn } of single.slice(0, MOST_SINKS)) {
    addNode(run, sinkNode(target, label))
    const edge = run.edges.addEdge({ from, to: sinkId(target), kind, label: verb, indirect: true })
    addOnce(edge.fns, fn)
  }
}
