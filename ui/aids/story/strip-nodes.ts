import { effectFacts, isEarlierCode, isKnownEffect } from '../../../common/effect-kinds.ts'
import type { EntryNode, MapEdge, SinkNode } from '../../../common/records/map.ts'
import { nodesById } from '../../core/change/change-index.ts'
import { joinFewAndMore, unique } from '../../core/change/change-words.ts'
import { storyFiles } from '../../core/change/open-story.ts'
import type { FileGroup } from '../../core/state/review-state.ts'
import { html } from '../../kit/markup/html.ts'
import { capitalize, fileName, plural } from '../../kit/pieces/text.ts'
import { apiWord, sinkLabels } from '../../kit/pieces/vocabulary.ts'
import { edgesIn } from '../../review/flow/analysis-index.ts'
import { effectPhrases, tableShapeLine } from '../../review/flow/data-effects.ts'
import { entryTraces } from '../../review/flow/focus.ts'
import type { Issue } from '../../review/issues/issue.ts'
import { firstRulePlace, issueTitle, repoUsuallyText } from '../../review/issues/words.ts'
import { entryFile } from '../../review/model/selection.ts'
import { joined, type StripFacts, type StripModel } from './strip-record.ts'

export function entryStripModel({ analysis, story }: StripFacts, node: EntryNode): StripModel {
  const { id, label, root, status, api, calls, file } = node
  const nodes = nodesById(analysis)
  const route = entryTraces(analysis).get(id) ?? { nodes: new Set([id]), edges: undefined }
  const files = [...route.nodes].filter((each) => {
    const on = nodes.get(each)
    return on?.type === 'file' && on.status !== 'context'
  })
  const effects = effectPhrases(analysis, route.nodes, route.edges).filter((phrase) => !phrase.startsWith('reads'))
  const services = unique(calls.map(({ service, fn }) => service ?? fn)).length
  const handler = entryFile(node)?.file ?? file
  const change = story ? storyFiles(story).get(handler)?.change : undefined
  return {
    key: id,
    subject: label,
    subjectTip: `${capitalize(root)} ${label}`,
    mono: true,
    l1: joined([
      `${status === 'added' ? 'New' : 'Changed'} ${apiWord(node)}`,
      files.length > 0 && plural(files.length, 'file'),
      ...effects,
      services > 0 && `calls ${plural(services, 'service')}`,
    ]),
    ...(change ? { label2: api ? 'Handler' : 'Resolver', l2: change } : { l2: file, l2Muted: true }),
  }
}

const USES: Record<SinkNode['sinkKind'], string | undefined> = {
  event: 'Emitted by',
  http: 'Called by',
  table: 'Used by',
  file: 'Used by',
  cache: 'Used by',
  custom: 'Used by',
}

export function sinkStripModel(facts: StripFacts, node: SinkNode): StripModel {
  const { analysis } = facts
  const { id, label, sinkKind } = node
  const base = { key: id, subject: label, mono: true, l2Muted: true }
  if (sinkKind === 'table') return { ...base, ...tableLines(facts, node) }
  const callers = callersOf(facts, id, (kind) => isKnownEffect(kind) && effectFacts(kind).does !== 'reads')
  return {
    ...base,
    l1: joined([
      sinkLabels[sinkKind] ?? 'Effect',
      callers.length > 0 && `${USES[sinkKind] ?? 'Used by'} ${joinFewAndMore(callers)}`,
    ]),
    l2: analysis.ops.find((op) => `sink:${op.target}` === id && !isEarlierCode(op))?.code.trim(),
  }
}

function tableLines(facts: StripFacts, { id, label, tables, tableState }: SinkNode): Pick<StripModel, 'l1' | 'l2'> {
  const writers = callersOf(facts, id, (kind) => kind === 'write')
  const written = writers.length > 0 && `written by ${joinFewAndMore(writers)}`
  if (tables) {
    return {
      l1: joined([plural(tables.length, 'table'), written || 'through an existing service']),
      l2: tables.join(', '),
    }
  }
  const readers = callersOf(facts, id, (kind) => kind === 'read')
  const migrations = unique(edgesTo(facts, id, (kind) => kind === 'schema').map(({ from }) => from)).length
  return {
    l1: joined([
      tableState === 'new' ? 'New table' : 'Table',
      written,
      readers.length > 0 && `read by ${joinFewAndMore(readers)}`,
      migrations > 0 && `shaped by ${plural(migrations, 'migration')}`,
    ]),
    l2: tableShapeLine(facts.analysis, label),
  }
}

type IsMeant = (kind: MapEdge['kind']) => boolean

function edgesTo({ analysis }: StripFacts, id: string, isMeant: IsMeant): MapEdge[] {
  const edges = (edgesIn(analysis).get(id) ?? []).map((at) => analysis.edges[at]!)
  return edges.filter(({ kind }) => isMeant(kind))
}

/** Returns the functions that cause an effect, or the labels of their nodes if the functions are unknown. */
function callersOf(facts: StripFacts, id: string, isMeant: IsMeant): string[] {
  const nodes = nodesById(facts.analysis)
  const names = edgesTo(facts, id, isMeant).flatMap(({ fns, from }) =>
    fns.length > 0 ? fns.map((fn) => `${fn}()`) : (nodes.get(from)?.label ?? []),
  )
  return unique(names)
}

export function issueStripModel(issue: Issue): StripModel {
  const { key, concern, sev, note, locations } = issue
  return {
    key: `issue:${key}`,
    subject: concern,
    subjectTip: concern,
    sev,
    l1: issueTitle(issue),
    l2: joined([firstRulePlace(issue), plural(locations.length, 'place'), repoUsuallyText(issue)]),
    l2Muted: true,
    more: html`<dl><dt>Note</dt><dd>${note}</dd></dl>`,
  }
}

export function groupStripModel({ text, files }: FileGroup): StripModel {
  return {
    key: 'group',
    subject: plural(files.length, 'file'),
    l1: text,
    l2Html: html`<code>${files.map(fileName).join(', ')}</code>`,
  }
}
