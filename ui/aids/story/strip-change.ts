import type { Story } from '../../../common/records/story.ts'
import { nodesById } from '../../core/change/change-index.ts'
import { unique } from '../../core/change/change-words.ts'
import { storyFiles } from '../../core/change/open-story.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { severityDot } from '../../kit/pieces/icons.ts'
import { thisMachine } from '../../kit/pieces/keys.ts'
import { DOT_SEP } from '../../kit/pieces/sections.ts'
import { clock, fileName, plural } from '../../kit/pieces/text.ts'
import { inlineMarkdown } from '../../review/embeds/agent-text.ts'
import { findNode } from '../../review/flow/analysis-index.ts'
import { fileMoreHtml, quoteHtml, sourceLink } from './sources.ts'
import { freshnessStatus, hasFailed, staleTip, storyErrorStatus, storyWritingStatus } from './status.ts'
import { fileStripModel } from './strip-file.ts'
import { factsTip, joined, type StripFacts, type StripModel } from './strip-record.ts'

const KEY = 'pr'

export function changeStripModel(facts: StripFacts): StripModel {
  const { story } = facts
  const changeLine = changeFacts(facts)
  const startLine = changeStartLine(facts)
  const plain = { key: KEY, subject: 'Change', silent: true, l1: changeLine, l2Html: startLine }
  if (!story) return { ...plain, aside: facts.nudge }
  const small = smallChange(facts, story)
  if (small) return small
  if (!story.summary) {
    return {
      ...plain,
      status: hasFailed(story) ? storyErrorStatus(story, "Couldn't write") : storyWritingStatus(facts),
    }
  }
  const { summary, why, whySource, summaryStale: stale, summaryAt: writtenAt } = story
  return {
    key: KEY,
    subject: 'AI',
    silent: true,
    l1: summary,
    ...(stale && { stale, staleTip: staleTip(writtenAt, facts.now) }),
    ...(why
      ? { label2: 'Why', l2: why, source: whySource && sourceLink(whySource, facts.change) }
      : {
          l2Html: html`<span data-tip="${factsTip(changeLine)}">${changeLine}</span>${startLine.text !== '' && html` ${DOT_SEP} ${startLine}`}`,
        }),
    status: freshnessStatus(facts, { stale, writtenAt, renewedAt: facts.renewedAt('') }),
    writer: writerTip(story),
    more: changeMoreHtml(facts, story),
  }
}

/** Describes the one or two code files of a change that is too small for a summary. Returns undefined for others. */
function smallChange(facts: StripFacts, story: Story): StripModel | undefined {
  const { analysis, change } = facts
  const small = story.smallFiles ?? []
  if (small.length === 1) {
    const node = findNode(analysis, `file:${small[0]}`)
    return node?.type === 'file' ? { ...fileStripModel(facts, node), key: KEY } : undefined
  }
  const told = small.flatMap((path) => storyFiles(story).get(path) ?? [])
  const [first, second] = told.map(({ path, change: changed }) => changed && `${fileName(path)}: ${changed}`)
  if (!first || !second) return undefined
  const more = html`${told.map((file) => fileMoreHtml(file, story, change))}`
  return { key: KEY, subject: '2 files', l1: first, l2: second, more }
}

/** Returns, for example, "7 files · 1 new op · writes 2 tables". */
function changeFacts({ analysis }: StripFacts): string {
  const { summary, entries, ops } = analysis
  const added = entries.filter(({ change }) => change === 'added').length
  const nameOf = (target: string) => nodesById(analysis).get(`sink:${target}`)?.label
  const tables = unique(ops.flatMap(({ kind, label, target }) => (kind === 'write' && (label ?? nameOf(target))) || []))
  const written = tables.length > 1 ? plural(tables.length, 'table') : tables[0]
  return joined([
    plural(summary.filesChanged, 'file'),
    added > 0 ? plural(added, 'new op') : summary.entryPoints > 0 && plural(summary.entryPoints, 'op'),
    written && `writes ${written}`,
  ])
}

/** Renders where to start, and the number of issues and open comments. */
function changeStartLine(facts: StripFacts): Html {
  const { bad, warn } = facts.issues
  const start = startNode(facts)
  const parts = [
    start && html`<button class="link" data-sel="${start.id}">Start with <code>${start.label}</code></button>`,
    bad + warn > 0 && html`<span>${severityDot(bad > 0 ? 'bad' : 'warn')} ${plural(bad + warn, 'issue')}</span>`,
    facts.openComments > 0 && html`<span>○ ${facts.openComments} open</span>`,
  ].filter((part) => part !== false && part !== undefined)
  return html`${parts.map((part, at) => html`${at > 0 && html` ${DOT_SEP} `}${part}`)}`
}

/** Returns the most important entry point, else the topmost one on the map, else the first file. */
function startNode({ analysis, positions, order }: StripFacts) {
  const { nodes, storyline } = analysis
  const first = nodesById(analysis).get(`op:${storyline.entries[0]}`)
  if (first) return first
  const top = (id: string) => positions.get(id)?.y ?? 0
  const [entry] = nodes.filter((node) => node.type === 'entry').sort((a, b) => top(a.id) - top(b.id))
  return entry ?? (order[0] === undefined ? undefined : findNode(analysis, `file:${order[0]}`))
}

function writerTip({ model, where, summaryAt, inputs = [] }: Story): string {
  const by =
    where && where !== 'OpenRouter' && where !== 'Quillo AI'
      ? `${model} on ${where === 'this Mac' ? thisMachine() : where}`
      : model
  const from = inputs.length > 0 && `from ${inputs.join(', ')}`
  return `${joined([`Written by ${by}`, summaryAt ? clock(summaryAt) : '', from])}. ${sentTo(where)}`
}

function sentTo(where = 'OpenRouter'): string {
  if (where === 'this Mac') return `Nothing left ${thisMachine()}.`
  return where === 'Quillo AI' ? 'Sent through Quillo to OpenRouter.' : `Sent to ${where}.`
}

function changeMoreHtml({ change }: StripFacts, { summary, why, whySource, bullets = [], skipped }: Story): Html {
  return html`<dl><dt>Summary</dt><dd>${inlineMarkdown(summary!)}</dd>${
    why && html`<dt>Why</dt><dd>${inlineMarkdown(why)}${whySource && quoteHtml(whySource, change)}</dd>`
  }</dl>${
    bullets.length > 0 &&
    html`<ul>${bullets.map(({ text }, at) => html`<li><button class="link" data-bullet="${at}">${inlineMarkdown(text)}</button></li>`)}</ul>`
  }${skipped && html`<p class="n">${plural(skipped, 'file')} past the first 120 weren't described; the map and the diffs cover every file.</p>`}`
}
