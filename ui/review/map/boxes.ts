import type { MapNode } from '../../../common/records/map.ts'
import type { StoryFile } from '../../../common/records/story.ts'
import { contextKindLabel, impactSeverity, isAffectedContext, shortPath } from '../../core/change/change-words.ts'
import { icons, kindGlyphSvg } from '../../kit/pieces/icons.ts'
import { capitalize, plural } from '../../kit/pieces/text.ts'
import { nodeKind, sinkLabels } from '../../kit/pieces/vocabulary.ts'
import { plainText } from '../../text/inline.ts'
import type { Issue } from '../issues/issue.ts'
import { fileKindWord } from '../model/file-kind.ts'
import type { Fold, MapBox } from '../model/map-records.ts'
import { changeKind, isContextFile } from './layout/graph.ts'
import type { Place } from './layout/layout.ts'

/** Data that the boxes show besides their nodes. */
export interface BoxFacts {
  folds: ReadonlyMap<string, Fold>
  /** Files with edits that haven't been analyzed yet. */
  pending: ReadonlySet<string>
  /** Nodes whose comments have new answers. */
  answered: ReadonlySet<string>
  /** The number of effects of each node. */
  effects: ReadonlyMap<string, number>
  /** Texts of the risks that must be fixed before merging, by file. */
  mustRisks: ReadonlyMap<string, string>
  storyFile(path: string): StoryFile | undefined
  issuesOf(node: MapNode): readonly Issue[]
  issueTitle(issue: Issue): string
  fileOf(node: MapNode): string | undefined
}

/** The selected and highlighted boxes. `hoveredFile`, `walked` and `steps` have paths, all others node ids. */
export interface BoxLights {
  selected: string | null
  path: ReadonlySet<string>
  group: ReadonlySet<string> | null
  focus: ReadonlySet<string> | null
  hoveredFile: string | null
  walked: ReadonlySet<string>
  steps: ReadonlySet<string>
  /** The operations of the highlighted links on an effect. */
  verbs: ReadonlyMap<string, readonly string[]>
}

const NAMES_IN_TIP = 10

export function mapBox(node: MapNode, place: Place, facts: BoxFacts, lights: BoxLights): MapBox {
  const fold = facts.folds.get(node.id)
  const selected = node.id === lights.selected
  const base = { id: node.id, ...place, selected, cls: classWords(node, facts, lights), sev: null, stat: null }
  if (fold) {
    const glyph = fold.open ? null : icons.dots
    return { ...base, glyph, label: node.label, kind: '', compact: fold.open, title: foldTip(fold) }
  }
  const file = facts.fileOf(node)
  const bang = file === undefined ? undefined : facts.mustRisks.get(file)
  return {
    ...base,
    glyph: kindGlyphSvg(nodeKind(node)),
    label: node.type === 'file' && node.file ? shortPath(node.file) : node.label,
    kind: secondLine(node, facts, lights),
    compact: false,
    title: tipOf(node, facts),
    sev: severityOf(node, facts),
    stat: node.type === 'file' && changeKind(node) ? { added: node.added ?? 0, removed: node.removed ?? 0 } : null,
    ...(bang && { bang }),
  }
}

function classWords(node: MapNode, facts: BoxFacts, lights: BoxLights): string {
  const { id } = node
  const file = node.type === 'file' && node.file !== '' ? node.file : null
  const isSelected = id === lights.selected
  const inGroup = lights.group?.has(id)
  const walked = !isSelected && file !== null && lights.walked.has(file)
  // Build a string instead of a list, because this runs for thousands of boxes whenever the pointer moves.
  let words: string = node.type
  const add = (word: string, holds: boolean | undefined) => {
    if (holds) words += ` ${word}`
  }
  add('edited', file !== null && facts.pending.has(file))
  if (!facts.folds.has(id)) words += ` kind-${nodeKind(node)}`
  add('context', isContextFile(node))
  add('affected', isAffectedContext(node))
  add('breaks', node.type === 'file' && impactSeverity(node.impact) !== undefined)
  add('new', isNew(node))
  add('answered', facts.answered.has(id))
  add('sel', isSelected || inGroup)
  add('thover', file !== null && file === lights.hoveredFile)
  add('onpath', lights.path.has(id))
  add('hl', inGroup || lights.focus?.has(id))
  add('walked', walked)
  add('walknext', !isSelected && !walked && file !== null && lights.steps.has(file))
  return words
}

function isNew(node: MapNode): boolean {
  return node.type === 'sink' ? node.sinkKind === 'table' && node.tableState === 'new' : node.status === 'added'
}

function kindWord(node: MapNode): string {
  if (node.type === 'entry') return capitalize(node.root)
  if (node.type === 'sink') return sinkLabels[node.sinkKind] ?? 'Effect'
  return fileKindWord(node)
}

function secondLine(node: MapNode, { effects }: BoxFacts, { verbs }: BoxLights): string {
  if (isContextFile(node)) return contextKindLabel(node)
  const count = node.type === 'file' ? effects.get(node.id) : undefined
  const state = node.type === 'sink' ? verbs.get(node.id)?.join(', ') || newWord(node) : newWord(node)
  return [kindWord(node), state, count && plural(count, 'effect')].filter(Boolean).join(' · ')
}

function newWord(node: MapNode): string {
  if (node.type === 'file' && node.status === 'deleted') return 'deleted'
  return node.type !== 'entry' && isNew(node) ? 'new' : ''
}

function foldTip({ names, open }: Fold): string {
  if (open) return 'Fold these back'
  const more = names.length - NAMES_IN_TIP
  return [...names.slice(0, NAMES_IN_TIP), ...(more > 0 ? [`and ${more} more`] : [])].join('\n')
}

function tipOf(node: MapNode, { storyFile, issuesOf, issueTitle }: BoxFacts): string {
  const file = node.type === 'sink' ? '' : node.file
  const story = node.type === 'file' ? storyFile(file) : undefined
  const told = story?.change ? story.change + (story.stale ? ' (earlier version)' : '') : story?.fixed
  const issues = isContextFile(node) ? [] : issuesOf(node)
  const flagged = issues.length > 0 && `${plural(issues.length, 'issue')}: ${issues.map(issueTitle).join(', ')}`
  const lines = [story?.role, told, flagged].flatMap((line) => (line && plainText(line)) || [])
  return [file || node.label, ...lines].join('\n')
}

function severityOf(node: MapNode, { issuesOf }: BoxFacts): MapBox['sev'] {
  const impact = node.type === 'file' ? impactSeverity(node.impact) : undefined
  const issue = isContextFile(node) ? undefined : issuesOf(node)[0]?.sev
  return impact ?? (issue && issue !== 'info' ? issue : null)
}
