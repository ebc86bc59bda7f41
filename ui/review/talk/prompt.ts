import type { Comment } from '../../../common/records/comments.ts'
import { sessionQuery } from '../../core/engine/page-api.ts'
import { getText, postJson } from '../../core/engine/requests.ts'
import { perChange } from '../../core/state/per-change.ts'
import { renderAll } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { scrollIntoPane } from '../model/scroll.ts'
import { chooseComments } from '../model/selection.ts'

const shown = perChange(() => ({
  /** The prompt that the clipboard didn't take, for the person to copy by hand. */
  prompt: '',
  /** The person has run the agent command, and sees what it writes. */
  run: false,
}))

/** Ways to hand all open comments to an agent, below their list. */
export function promptLinksHtml(): Html {
  const command = exportedPage ? undefined : pageState.analysis?.agentCommand?.trim()
  const { prompt, run } = shown
  // The list of comments alone shows every run.
  const { agentState } = run && reviewState.homeFilter === null ? pageState : { agentState: null }
  return html`<div class="plinks"><button id="copyPrompt" class="link">Copy as prompt</button>${
    command && html`<button id="dispatch" class="link cut" title="${command}">Run ${command}</button>`
  }</div>${
    prompt &&
    html`<textarea id="promptOut" class="field" rows="8" readonly aria-label="Prompt">${'\n'}${prompt}</textarea>`
  }${agentState && html`<pre class="agentrun">${agentState.state}\n${agentState.tail}</pre>`}`
}

/** Puts a prompt with the open comments on the clipboard. */
export async function copyPrompt(): Promise<void> {
  const { openId } = pageState
  let prompt: string
  try {
    prompt = exportedPage ? staticReviewPrompt(pageState.comments) : await getText(`/api/prompt${sessionQuery()}`)
  } catch (error) {
    toast((error as Error).message)
    return
  }
  const copied = 'Prompt copied. Paste it into your agent.'
  if (await copyText(prompt, copied, 'Select and copy the prompt below')) return
  if (pageState.openId === openId) showPrompt(prompt)
}

/** The box for it is in the overview alone. */
function showPrompt(prompt: string): void {
  shown.prompt = prompt
  if (!document.getElementById('copyPrompt')) chooseComments()
  renderAll()
  const field = document.getElementById('promptOut') as HTMLTextAreaElement | null
  if (!field) return
  scrollIntoPane(field)
  field.focus({ preventScroll: true })
  field.select()
}

/** What a saved page makes of its open comments, ready for any agent. */
export function staticReviewPrompt(comments: readonly Comment[]): string {
  const open = comments.filter((comment) => comment.status === 'open')
  const intro = `A reviewer left ${open.length} comment${open.length === 1 ? '' : 's'} on your uncommitted changes. Address each one, then mark it resolved with \`quillmap resolve <id> --note "what changed"\`.`
  return ['# Review comments', '', intro, '', ...open.flatMap(promptLines)].join('\n')
}

function promptLines({ id, text, target: { file, line, label, code } }: Comment): string[] {
  const place = file ? `${file}${line ? `:${line}` : ''}` : label || 'general'
  return [
    `## [${id}] ${place}`,
    ...(label ? [`On: ${label}`] : []),
    ...(code ? ['```', code, '```'] : []),
    '',
    text,
    '',
  ]
}

/** Runs the person's own agent command on the open comments. Events tell how it goes. */
export async function dispatchToAgent(): Promise<void> {
  const { error } = await postJson(`/api/dispatch${sessionQuery()}`)
  if (error) toast(error)
  else shown.run = true
}

/** Lets the person copy the open comments as a prompt, or run their agent command on them. */
export function startPrompt(): void {
  on('click', '#copyPrompt, [data-copy-prompt]', () => void copyPrompt())
  on('click', '#dispatch', () => void dispatchToAgent())
}
