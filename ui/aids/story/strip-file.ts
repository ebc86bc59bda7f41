import type { FileNode } from '../../../common/records/map.ts'
import type { StoryFile } from '../../../common/records/story.ts'
import { impactSeverity, isAffectedContext, lowerFirst, shortPath } from '../../core/change/change-words.ts'
import { storyFiles } from '../../core/change/open-story.ts'
import { html } from '../../kit/markup/html.ts'
import { lineCounts, plural } from '../../kit/pieces/text.ts'
import { effectPhrases } from '../../review/flow/data-effects.ts'
import { entriesReaching } from '../../review/flow/focus.ts'
import { fileKindWord } from '../../review/model/file-kind.ts'
import { plainText } from '../../text/inline.ts'
import { impactLine } from '../impacts/impact-view.ts'
import { fileMoreHtml, whySourceHtml } from './sources.ts'
import { freshnessStatus, type Status, staleTip, storyWritingStatus } from './status.ts'
import { joined, type StripFacts, type StripModel } from './strip-record.ts'

/** The engine describes at most this many code files. */
const MOST_DESCRIBED = 120

/** Returns what a file reaches and does, for example "reaches checkout" and "writes orders". */
function fileReachFacts({ analysis }: StripFacts, { id }: FileNode): string[] {
  const entries = entriesReaching(analysis, id)
  const reach = entries.length === 1 ? entries[0]!.label : plural(entries.length, 'op')
  return [...(entries.length > 0 ? [`reaches ${reach}`] : []), ...effectPhrases(analysis, [id])]
}

function fileFacts(facts: StripFacts, node: FileNode): string {
  const { status, added = 0, removed = 0 } = node
  const kind = fileKindWord(node)
  const counts =
    status === 'added' ? [`New ${kind.toLowerCase()}`, plural(added, 'line')] : [kind, lineCounts({ added, removed })]
  return joined([...counts, ...fileReachFacts(facts, node)])
}

export function fileStripModel(facts: StripFacts, node: FileNode): StripModel {
  const { file: path, status } = node
  const base = { key: `file:${path}`, subject: shortPath(path), subjectTip: path, mono: true }
  if (status === 'context') {
    return {
      ...base,
      l1: `Not changed · ${lowerFirst(plainText(impactLine(node)))}`,
      l1Muted: !isAffectedContext(node),
      l2: joined(fileReachFacts(facts, node)),
      l2Muted: true,
      sev: impactSeverity(node.impact),
    }
  }
  const place = facts.walking ? -1 : facts.order.indexOf(path)
  const told = facts.story ? storyFiles(facts.story).get(path) : undefined
  return {
    ...base,
    ...(place >= 0 && { stepper: { at: place + 1, of: facts.order.length } }),
    ...(told?.stale && { stale: true, staleTip: staleTip(told.writtenAt, facts.now) }),
    ...linesOf(facts, node, told),
  }
}

type Lines = Omit<StripModel, 'key'>

function linesOf(facts: StripFacts, node: FileNode, told: StoryFile | undefined): Lines {
  if (!told) return untoldLines(facts, node, told)
  const { kind, role, fixed, failed, change, why } = told
  if (kind === 'deleted') return { l1: `Deleted${role ? ` · was ${role}` : ''}` }
  if (fixed) return { l1: fixed, l2: joined(fileReachFacts(facts, node)), l2Muted: true }
  if (!change && failed) {
    const status: Status = { text: "Couldn't write this file", action: { label: 'Retry' } }
    return { l1: fileFacts(facts, node), l1Muted: true, status }
  }
  if (!change && !why) return untoldLines(facts, node, told)
  const { path, stale, writtenAt } = told
  return {
    l1: change ?? fileFacts(facts, node),
    ...(why
      ? { label2: 'Why', l2: why, source: whySourceHtml(told, facts.change) }
      : whyLines(facts, path, joined([role, ...fileReachFacts(facts, node)]))),
    status: freshnessStatus(facts, { path, stale, writtenAt, renewedAt: facts.renewedAt(path) }),
    more: fileMoreHtml(told, facts.story!, facts.change),
  }
}

const INFERRED = html`<span data-tip="Inferred from the code: no reason for this file was stated in the PR, its commits or the agent's chat">inferred</span>`

/** Without a written reason, shows the one that a model has inferred, or offers to ask for it. */
function whyLines({ fileWhy }: StripFacts, path: string, fallback: string): Partial<Lines> {
  const known = fileWhy(path)
  if (known?.state === 'ready') return { label2: 'Why', l2: known.text, source: INFERRED }
  if (known?.state === 'loading') return { label2: 'Why', l2: 'Reading the change…', l2Muted: true }
  return { ask: path, l2: joined([known?.state === 'error' && known.error, fallback]), l2Muted: true }
}

/** Describes a file without AI texts. */
function untoldLines(facts: StripFacts, node: FileNode, told: StoryFile | undefined): Lines {
  const { story } = facts
  const isWorking = story?.state === 'working'
  return {
    l1: fileFacts(facts, node),
    l1Muted: isWorking,
    l2: isWorking ? '' : told?.role,
    l2Muted: true,
    queued: told?.pending?.state === 'queued',
    status: story && !isWorking ? undescribed(facts, node.file) : storyWritingStatus(facts, node.file),
  }
}

function undescribed({ story }: StripFacts, path: string): Status {
  const described = story!.files.filter(({ kind }) => kind === 'code').findIndex((file) => file.path === path)
  return story!.skipped && described >= MOST_DESCRIBED
    ? { text: `Not described: past the first ${MOST_DESCRIBED} files` }
    : { text: 'Not described yet', action: { label: 'Write it' } }
}
