import type { Story, StoryFile, WhySource } from '../../../common/records/story.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { thisMachine } from '../../kit/pieces/keys.ts'
import { clock, fileName } from '../../kit/pieces/text.ts'
import { inlineMarkdown } from '../../review/embeds/agent-text.ts'

type Told = Pick<WorkItem, 'agents' | 'pr'>

/** Names the place where the user or an agent wrote down a reason. */
export function sourceLabel({ kind, ref }: WhySource, { agents }: Pick<Told, 'agents'>): string {
  if (kind === 'commit') return ref ? `commit ${ref}` : 'commit'
  return kind === 'pr' ? 'PR description' : `${agents[0]?.name || 'agent'} chat`
}

/** Returns the same as a link, if the place has a URL. */
export function sourceLink(source: WhySource, change: Told): Html {
  const { kind, ref } = source
  const address = change.pr?.url
  const label = sourceLabel(source, change)
  const leads = address && (kind === 'pr' || (kind === 'commit' && ref))
  if (!leads) return html`${label}`
  const target = kind === 'pr' ? address : address.replace(/\/pull\/\d+.*$/, `/commits/${ref}`)
  return html`<a class="link" href="${target}" target="_blank" rel="noreferrer">${label} ↗</a>`
}

/** Renders the source of a file's reason. Returns undefined if there is none. */
export function whySourceHtml({ source, whyLink }: StoryFile, change: Told): Html | undefined {
  if (!whyLink) return source && sourceLink(source, change)
  return html`<span data-tip="Read off the diffs: this file and ${whyLink}">from the diff · ${fileName(whyLink)}</span>`
}

export function quoteHtml(source: WhySource, change: Told): Html {
  return html` <blockquote>“${source.quote}” <cite>${sourceLink(source, change)}</cite></blockquote>`
}

/** Renders everything that is known about the change of a file. */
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

/** Returns the model that wrote the lines about files, and where it runs. */
function writerOf({ model, fileModel = model, where }: Story): string {
  if (!fileModel) return ''
  const local = where === 'this Mac' ? ` on ${thisMachine()}` : where && where !== 'OpenRouter' && ` on ${where}`
  return ` · ${shortModel(fileModel)}${local || ' · sent to OpenRouter'}`
}

/** Returns "claude-haiku" for "anthropic/claude-haiku". */
export function shortModel(model: string): string {
  return model.slice(model.lastIndexOf('/') + 1)
}
