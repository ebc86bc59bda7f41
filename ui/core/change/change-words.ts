import type { Impact, ImpactUse } from '../../../common/records/findings.ts'
import type { EntryNode, MapNode } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'
import type { PendingEdits } from '../../../common/records/work.ts'
import { apiWord } from '../../kit/pieces/vocabulary.ts'
import { pageState } from '../state/state.ts'
import { baseNames, calledEntries } from './change-index.ts'
import { currentChange } from './changes.ts'

export const layerLabels: Record<Layer, string | undefined> = {
  entry: 'Handler',
  service: 'Service',
  data: 'Data access',
  ui: 'Component',
  config: 'Config',
  docs: 'Docs',
  migration: 'Migration',
  schema: 'Schema',
  test: 'Test',
  other: 'File',
}

/** File names that are ambiguous without their folder. */
const INDEX_LIKE_NAME =
  /^(index|types|utils|constants|schema|helpers|main|__init__|models|views|urls|serializers|schemas|tasks|route|\+server|\+page)\.[^.]+$/

/** Returns the file name, with its folder if the name alone is ambiguous. */
export function shortPath(path: string): string {
  const end = path.lastIndexOf('/')
  const name = path.slice(end + 1)
  const alike = (pageState.analysis && baseNames(pageState.analysis).get(name)) ?? 0
  return end > 0 && (alike > 1 || INDEX_LIKE_NAME.test(name)) ? path.slice(path.lastIndexOf('/', end - 1) + 1) : name
}

export function unique<T>(list: Iterable<T>): T[] {
  return [...new Set(list)]
}

/** For example "orders, customers +3". */
export function joinFewAndMore(list: readonly string[], n = 2): string {
  const few = list.slice(0, n).join(', ')
  return list.length > n ? `${few} +${list.length - n}` : few
}

/** Edits of the open change that aren't analyzed yet. */
export function pendingEdits(): PendingEdits | undefined {
  return currentChange()?.pending
}

export function pendingFiles(): Set<string> {
  return new Set(pendingEdits()?.files)
}

export function agentName(): string {
  return currentChange()?.agents[0]?.name ?? ''
}

/** Lowercases the first letter unless the word is an acronym: "Uses" becomes "uses", "API" stays. */
export function lowerFirst(text: string): string {
  return text.replace(/^\p{Lu}(?=\p{Ll})/u, (letter) => letter.toLowerCase())
}

export function calledEntry(node: MapNode): EntryNode | undefined {
  return pageState.analysis ? calledEntries(pageState.analysis).get(node.id) : undefined
}

/** Whether an unchanged file is affected by the change. */
export function isAffectedContext(node: MapNode): boolean {
  if (node.type !== 'file' || node.status !== 'context') return false
  return node.impact ? node.impact.kind !== 'unaffected' : calledEntry(node) !== undefined
}

/** Describes how an unchanged file relates to the change. */
export function contextKindLabel(node: MapNode): string {
  const impact = node.type === 'file' ? node.impact : undefined
  if (!impact) {
    const entry = calledEntry(node)
    return entry ? `Calls the changed ${apiWord(entry)}` : 'Called by the change'
  }
  if (impact.kind === 'breaks') return impactSeverity(impact) === 'bad' ? 'Breaks' : 'Could break'
  return impact.kind === 'affected' ? 'Uses changed code' : 'Doesn’t use the changes'
}

export function impactSeverity(impact: Impact | undefined): 'bad' | 'warn' | undefined {
  if (impact?.kind !== 'breaks') return undefined
  return impact.symbols.some((symbol) => symbol.why === 'removed') ? 'bad' : 'warn'
}

/** Describes the most severe part of an impact, in Markdown. */
export function impactSentence({ symbols, uses }: Impact): string {
  const because = (why: ImpactUse['why']) => symbols.find((symbol) => symbol.why === why)
  const lead = because('removed') ?? because('params') ?? symbols[0]
  if (!lead) return `Uses ${shortPath(uses)}, which this change edits`
  const name = `\`${lead.name}\``
  if (lead.why === 'removed') return `Uses ${name}, which this change removes`
  if (lead.why === 'params') return `Calls ${name}, which now takes different parameters`
  const verb = lead.code.includes(`${lead.name}(`) ? 'Calls' : 'Uses'
  return `${verb} ${name}, which this change edits in ${shortPath(uses)}`
}
