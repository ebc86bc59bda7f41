import { RUNNER_NAME } from '../../../common/model-servers.ts'
import type { OfferedRepo, SetupInfo } from '../../../common/records/setup.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons, productMark } from '../../kit/pieces/icons.ts'
import { isMac, thisMachine } from '../../kit/pieces/keys.ts'
import { plural } from '../../kit/pieces/text.ts'
import type { Setup } from './state.ts'

const FOUND_SHOWN = 4

const POINTS = [
  { icon: icons.flow, text: 'Follow each change from endpoint to table' },
  { icon: icons.rule, text: 'Catch drift from your repo’s rules' },
  { icon: icons.message, text: 'Send comments back while agents work' },
]

/** Renders the first step: a folder to choose or type, and repositories found on this machine. */
export function projectStepHtml(setup: Setup, info: SetupInfo | undefined, inApp: boolean): Html {
  const { busy, error, typed, found = [] } = setup
  const shown = found.slice(0, FOUND_SHOWN)
  const add = (label: string) => (busy ? 'Adding…' : label)
  return html`${productMark(28, 'still')}<h2>See what your agents changed.</h2>
    <ul class="points">${POINTS.map(({ icon, text }) => html`<li>${icon}${text}</li>`)}</ul>${
      inApp
        ? html`<div class="addrow"><button id="setupFolder" class="btn primary" disabled="${busy && ''}">${add('Choose a folder…')}</button><span class="fine">or drop a folder here</span></div>`
        : html`<form id="setupAdd" class="addrow"><input id="setupPath" class="field" aria-label="Folder of the project" placeholder="/${isMac() ? 'Users' : 'home'}/you/code/my-app" autocomplete="off" spellcheck="false" value="${typed}"><button class="btn primary" disabled="${busy && ''}">${add('Add')}</button></form>`
    }${error && html`<p class="error" role="alert">${error}</p>`}${
      shown.length > 0 &&
      html`<h3>Found on ${thisMachine()}</h3><div class="found">${shown.map((repo) => foundRowHtml(repo, info?.userHome, busy))}</div>`
    }<p class="fine">Runs locally. ${whatLeaves(info)}</p>`
}

/** AI texts may send diffs to other services, which users must know from the start. */
function whatLeaves(info: SetupInfo | undefined): string | Html {
  if (!info) return ''
  const { aiOn, local, hosted, ownKey } = info
  const nothing = `Nothing leaves ${thisMachine()} unless you turn on AI summaries.`
  if (!aiOn || (!local && !hosted)) return nothing
  const off = 'Turn them off in Settings, under “AI summaries”.'
  if (local) return `AI summaries are on, written by ${local.model} on ${RUNNER_NAME[local.runner]}. ${off}`
  if (!ownKey) return `AI summaries are on, and send diffs through Quillo to OpenRouter. ${off}`
  return html`AI summaries are on because <code>${ownKey.name}</code> is set, and send diffs to ${ownKey.service}. ${off}`
}

function foundRowHtml({ path, name, worktrees, watching }: OfferedRepo, home = '', busy = false): Html {
  const place = home && path.startsWith(`${home}/`) ? `~${path.slice(home.length)}` : path
  return html`<button data-found="${path}" disabled="${(watching || busy) && ''}">${icons.folder}<b class="cut">${name}</b><small class="cut">${place}${
    worktrees > 0 && ` · ${plural(worktrees, 'worktree')}`
  }</small>${watching && html`<span class="ok">${icons.check}watching</span>`}</button>`
}
