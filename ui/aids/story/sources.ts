import type { Story, StoryFile, WhySource } from '../../../common/records/story.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { thisMachine } from '../../kit/pieces/keys.ts'
import { clock, fileName } from '../../kit/pieces/text.ts'
import { inlineMarkdown } from '../../review/embeds/agent-text.ts'

type Told = Pick<WorkItem, 'agents' | 'pr'>

/** Where people wrote a reason down, in words. */
export function sourceLabel({ kind, ref }: WhySource, { agents }: Pick<Told, 'agents'>): string {
  if (kind === 'commit') return ref ? `commit ${ref}` : 'commit'
  return kind === 'pr' ? 'PR description' : `${agents[0]?.name || 'agent'} chat`
}

/** The same, leading there where it can be opened. */
export function sourceLink(source: WhySource, change: Told): Html {
  const { kind, ref } = source
  const address = change.pr?.url
  const label = sourceLabel(source, change)
  const leads = address && (kind === 'pr' || (kind === 'commit' && ref))
  if (!leads) return html`${label}`
  const target = kind === 'pr' ? address : address.replace(/\/pull\/\d+.*$/, `/commits/${ref}`)
  return html`<a class="link" href="${target}" target="_blank" rel="noreferrer">${label} ↗</a>`
}

/** Where the reason of a file's change comes from; nothing without one. */
export function whySourceHtml({ source, whyLink }: StoryFile, change: Told): Html | undefined {
  if (!whyLink) return source && sourceLink(source, change)
  return html`<span data-tip="Read off the diffs: this file and ${whyLink}">from the diff · ${fileName(whyLink)}</span>`
}

/** People's own words, with where they stand. */
export function quoteHtml(source: WhySource, change: Told): Html {
  return html` <blockquote>“${source.quote}” <cite>${sourceLink(source, change)}</cite></blockquote>`
}

/** All that is known of a file's change. */
export function fileMoreHtml(file: StoryFile, story: Story, change: Told): Html {
  const { role, change: changed, why, source, whyLink, writtenAt, stale } = file
  const backing = source
    ? quoteHtml(source, change)
    : whyLink && html` <blockquote>Read off the diffs: this file and <code>${whyLink}</code></blockquote>`
  return html`<dl>${role && html`<dt>Role</dt><dd>${inlineMarkdown(role)}</dd>`}${
    changed && html`<dt>Change</dt><dd>${inlineMarkdown(changed)}</dd>`
  }<dt>Why</dt>${
    why
      ? html`<dd>${inlineMarkdown(why)}${backing}</dd>`
      : html`<dd class="muted">Not said in the agent chat, the commits or the PR description.</dd>`
  }</dl>${
    writtenAt &&
    html`<p class="n">Written ${clock(writtenAt)} from the diff at that time${writerOf(story)}${stale && ' · an earlier version'}</p>`
  }`
}

/** Who wrote the lines of a story's files, and where. */
function writerOf({ model, fileModel = model, where }: Story): string {
  if (!fileModel) return ''
  const local = where === 'this Mac' ? ` on ${thisMachine()}` : where && where !== 'OpenRouter' && ` on ${where}`
  return ` · ${shortModel(fileModel)}${local || ' · sent to OpenRouter'}`
}

/** "claude-haiku" of "anthropic/claude-haiku" */
export function shortModel(model: string): string {
  return model.slice(model.lastIndexOf('/') + 1)
}
