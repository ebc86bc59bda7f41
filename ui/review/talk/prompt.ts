import { engineUrl } from '../../../common/engine-api.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { openChange } from '../../core/engine/page-api.ts'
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
  /** Set if the prompt couldn't be copied, so that the user can copy it by hand. */
  prompt: '',
  /** Whether the user has run the agent command and sees its output. */
  run: false,
}))

/** Buttons that pass all open comments to an agent, below their list. */
export function promptLinksHtml(): Html {
  const command = exportedPage ? undefined : pageState.analysis?.agentCommand?.trim()
  const { prompt, run } = shown
  // The view with only the comments always shows the output itself.
  const { agentState } = run && reviewState.homeFilter === null ? pageState : { agentState: null }
  return html`<div class="plinks"><button id="copyPrompt" class="link">Copy as prompt</button>${
    command && html`<button id="dispatch" class="link cut" title="${command}">Run ${command}</button>`
  }</div>${
    prompt &&
    html`<textarea id="promptOut" class="field" rows="8" readonly aria-label="Prompt">${'\n'}${prompt}</textarea>`
  }${agentState && html`<pre class="agentrun">${agentState.state}\n${agentState.tail}</pre>`}`
}

export async function copyPrompt(): Promise<void> {
  const { openId } = pageState
  let prompt: string
  try {
    prompt = exportedPage
      ? staticReviewPrompt(pageState.comments)
      : await getText(engineUrl('GET /api/prompt', openChange()))
  } catch (error) {
    toast((error as Error).message)
    return
  }
  const copied = 'Prompt copied. Paste it into your agent.'
  if (await copyText(prompt, copied, 'Select and copy the prompt below')) return
  if (pageState.openId === openId) showPrompt(prompt)
}

/** Shows the prompt in the overview, which has the only text field for it. */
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

/** Returns the prompt for an exported page, which has no engine to write it. */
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

/** Runs the user's own agent command on the open comments. Its progress comes as events. */
export async function dispatchToAgent(): Promise<void> {
  const { error } = await postJson(engineUrl('POST /api/dispatch', openChange()))
  if (error) toast(error)
  else shown.run = true
}

export function startPrompt(): void {
  on('click', '#copyPrompt, [data-copy-prompt]', () => void copyPrompt())
  on('click', '#dispatch', () => void dispatchToAgent())
}
