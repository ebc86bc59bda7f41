import { isLoopback, RUNNER_NAME } from '../../../common/model-servers.ts'
import type { LocalServer } from '../../../common/records/ai.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing, icons } from '../../kit/pieces/icons.ts'
import { thisMachine } from '../../kit/pieces/keys.ts'
import { plural } from '../../kit/pieces/text.ts'

export type AiTab = 'hosted' | 'local'

/** The user's input for a local model server, and the result of the last test. */
export interface AiForm {
  /** Address of the selected server. Empty until the user selects one. */
  server: string
  model: string
  /** Empty means the same as `model`. */
  fileModel: string
  custom: string
  customOpen: boolean
  customError: string
  /** The model that is being tested, or empty. */
  testing: string
  result: { ms: number } | { error: string } | null
  retryError: string
}

export const EMPTY_FORM: AiForm = {
  server: '',
  model: '',
  fileModel: '',
  custom: '',
  customOpen: false,
  customError: '',
  testing: '',
  result: null,
  retryError: '',
}

export interface AiView {
  info: SetupInfo | undefined
  /** Null until the first search has finished. */
  servers: readonly LocalServer[] | null
  looking: boolean
  /** The tab that the user selected, if any. */
  tab: AiTab | null
  form: AiForm
}

export interface AiPane {
  body: Html
  /** The main button, and the result next to it. */
  action?: Html
  after?: Html
}

const SLOW_MS = 20_000
const TEXTS = "the diff, commit messages, the PR description and your agent's chat"

/** Returns the host and port of a URL. */
export function hostOf(url: string): string {
  return (URL.canParse(url) && new URL(url).host) || url
}

/** Adds the missing protocol to a typed address. Model servers in the user's own network rarely have a certificate. */
export function serverAddress(typed: string): string {
  const text = typed.trim()
  return text === '' || /^\w+:\/\//.test(text) ? text : `http://${text}`
}

export function aiSourceTab({ info, tab }: Pick<AiView, 'info' | 'tab'>): AiTab {
  if (!info) return 'hosted'
  if (!info.hosted) return 'local'
  return tab ?? (info.local ? 'local' : 'hosted')
}

/** Whether the saved model is unavailable, because its server doesn't respond or doesn't list it. */
export function isSilent(info: SetupInfo | undefined, servers: readonly LocalServer[] | null): boolean {
  const { local } = info ?? {}
  if (!local || !servers) return false
  return !servers.some(({ baseUrl, models }) => baseUrl === local.baseUrl && models.includes(local.model))
}

/** Returns undefined if there is only one source. */
export function aiTabsHtml(view: AiView): Html | undefined {
  const { info, form } = view
  if (!info?.hosted) return undefined
  const shown = aiSourceTab(view)
  const inUse = info.local ? 'local' : 'hosted'
  const tab = (id: AiTab, label: string) =>
    html`<button type="button" role="tab" class="segbtn" data-aitab="${id}" aria-selected="${String(id === shown)}" disabled="${form.testing !== '' && ''}">${label}${id === inUse && IN_USE}</button>`
  return html`<div class="segs" role="tablist" aria-label="Who writes">${tab('hosted', info.ownKey ? 'Your key' : 'Quillo AI')}${tab('local', `On ${thisMachine()}`)}</div>`
}

const IN_USE = html`<i class="dot work" role="img" aria-label="In use"></i>`

export function aiPane(view: AiView): AiPane {
  return aiSourceTab(view) === 'local' ? renderLocalAiPane(view) : hostedPaneHtml(view.info)
}

/** Renders the picker for the settings. */
export function aiPaneHtml(view: AiView): Html {
  const { body, action, after } = aiPane(view)
  return html`<div class="aipane">${body}${action && html`<div class="airow">${action}</div>`}${after}</div>`
}

export function hostedPaneHtml(info: SetupInfo | undefined): AiPane {
  const { hosted, local, ownKey } = info ?? {}
  const way = ownKey
    ? html`straight to ${ownKey.service}, with the key in <code>${ownKey.name}</code>,`
    : 'through Quillo to OpenRouter,'
  return {
    body: html`${
      hosted && !local ? statusHtml('work', 'In use') : html`<p class="fine">Nothing to set up.</p>`
    }${hosted && html`<p>Summaries, walkthroughs and Explain use <b>${hosted.model}</b>; file lines use <b>${hosted.fileModel}</b>.</p>`}${sendsHtml(
      html`Sends ${TEXTS} ${way} for every change Quillo watches, written ahead so summaries are ready when you open them. Keys, tokens and passwords are taken out first, and files like .env are never sent.`,
    )}`,
    ...(hosted &&
      local && {
        action: html`<button type="button" class="btn primary" data-ai="hosted">Use ${ownKey ? 'your key' : 'Quillo AI'}</button>`,
      }),
  }
}

const statusHtml = (dot: string, text: string) => html`<p class="aistat"><i class="dot ${dot}"></i>${text}</p>`

const sendsHtml = (text: string | Html) => html`<p class="fine sends">${icons.lock}<span>${text}</span></p>`

export function renderLocalAiPane({ info, servers, looking, form }: Omit<AiView, 'tab'>): AiPane {
  const local = info?.local
  const silent = isSilent(info, servers)
  const status =
    local &&
    (silent
      ? statusHtml('need', `${local.model} on ${RUNNER_NAME[local.runner]} · not responding`)
      : statusHtml('work', `In use · ${local.model} on ${RUNNER_NAME[local.runner]}`))
  const custom = customHtml(form)
  const again = (doing: string, label: string) =>
    html`<button type="button" class="btn" data-ai="${doing}" disabled="${looking && ''}">${looking ? 'Looking…' : label}</button>`

  if (silent) {
    const { retryError } = form
    return {
      body: html`${status}<div class="airow"><span>Start ${RUNNER_NAME[local!.runner]}, then Retry.</span>${again('retry', 'Retry')}</div>${
        retryError && errorHtml(retryError)
      }${custom}`,
    }
  }
  if (!servers)
    return {
      body: html`${status}<p class="waits">${dashedRing(true)}Looking for model servers on ${thisMachine()}…</p>`,
    }

  const server = chosenServer(servers, info, form)
  if (!server) {
    return {
      body: html`${status}<p><b>No model server found on ${thisMachine()}.</b><br>Start Ollama or LM Studio, then look again.${!info?.hosted && OWN_KEY}</p><div class="airow">${again('again', 'Look again')}${runnerLink('https://ollama.com', 'Get Ollama')}${runnerLink('https://lmstudio.ai', 'Get LM Studio')}</div>${custom}`,
    }
  }
  const row = serverRowHtml(servers, server, form)
  if (server.models.length === 0) {
    return {
      body: html`${status}${row}${noModelsHtml(server)}<div class="airow">${again('again', 'Look again')}</div>${custom}`,
    }
  }
  return writersHtml(html`${status}${row}`, custom, server, info, form)
}

const OWN_KEY = html` Or start Quillo with a key of your own in <code>OPENROUTER_API_KEY</code>.`

const runnerLink = (href: string, label: string) =>
  html`<a class="link" href="${href}" target="_blank" rel="noopener noreferrer">${label}</a>`

const errorHtml = (error: string) => html`<p class="error" role="alert">${error}</p>`

function customHtml({ custom, customOpen, customError }: AiForm): Html {
  return html`<details class="aicustom" open="${customOpen && ''}"><summary>Custom address</summary><div class="airow"><input class="field" data-aicustom aria-label="Custom address" placeholder="http://localhost:8080/v1" spellcheck="false" autocomplete="off" aria-invalid="${customError !== '' && 'true'}" value="${custom}"><button type="button" class="btn" data-ai="look">Look</button></div>${
    customError && errorHtml(customError)
  }</details>`
}

/** Prefers the selected server, then the saved one, then the first one with models. */
function chosenServer(
  servers: readonly LocalServer[],
  info: SetupInfo | undefined,
  { server }: AiForm,
): LocalServer | undefined {
  const at = (address: string | undefined) => servers.find(({ baseUrl }) => baseUrl === address)
  return at(server) ?? at(info?.local?.baseUrl) ?? servers.find(({ models }) => models.length > 0) ?? servers[0]
}

function serverRowHtml(servers: readonly LocalServer[], chosen: LocalServer, { testing }: AiForm): Html {
  const name = ({ runner, baseUrl, models }: LocalServer) =>
    `${RUNNER_NAME[runner]} · ${hostOf(baseUrl)} · ${plural(models.length, 'model')}`
  if (servers.length === 1) return html`<div class="aifield"><span>Server</span><span>${name(chosen)}</span></div>`
  return html`<label class="aifield"><span>Server</span><select class="field" data-aiserver disabled="${testing !== '' && ''}">${servers.map(
    (server) => html`<option value="${server.baseUrl}" selected="${server === chosen && ''}">${name(server)}</option>`,
  )}</select></label>`
}

function noModelsHtml({ runner }: LocalServer): Html {
  const nothing = html`<b>${RUNNER_NAME[runner]} is running but has no models.</b><br>`
  if (runner === 'lmstudio') return html`<p>${nothing}Load a model in LM Studio, then look again.</p>`
  return html`<p>${nothing}Pull one, then look again:</p><div class="aicmd"><code>ollama pull &lt;model&gt;</code><button type="button" class="btn" data-ai="copy">${icons.copy}Copy</button></div>`
}

/** Returns the models to use on a server. An empty `fileModel` means the same as `model`. */
export function chosenModels(
  { baseUrl, models }: LocalServer,
  info: SetupInfo | undefined,
  form: Pick<AiForm, 'model' | 'fileModel'>,
): { model: string; fileModel: string } {
  const saved = info?.local?.baseUrl === baseUrl ? info.local.model : ''
  const model = [form.model, saved].find((name) => models.includes(name)) ?? models[0]!
  return { model, fileModel: models.includes(form.fileModel) ? form.fileModel : '' }
}

function writersHtml(top: Html, custom: Html, server: LocalServer, info: SetupInfo | undefined, form: AiForm): AiPane {
  const { runner, baseUrl, models } = server
  const { testing, result } = form
  const { model, fileModel } = chosenModels(server, info, form)
  const options = (chosen: string) =>
    models.map((name) => html`<option value="${name}" selected="${name === chosen && ''}">${name}</option>`)
  const to = isLoopback(baseUrl)
    ? `to ${RUNNER_NAME[runner]} on ${thisMachine()}. Nothing leaves ${thisMachine()}.`
    : `to ${hostOf(baseUrl)}.`
  const failed = result && 'error' in result
  return {
    body: html`${top}<label class="aifield"><span>Summary model</span><select class="field" data-aimodel disabled="${testing !== '' && ''}">${options(model)}</select></label>
      <label class="aifield"><span>File lines model<small>A smaller model is faster.</small></span><select class="field" data-aifilemodel disabled="${testing !== '' && ''}"><option value="" selected="${!fileModel && ''}">Same as summary model</option>${options(fileModel)}</select></label>${custom}
      <p class="fine">Local models are slower, and smaller ones write fewer lines. Quillo drops anything it can't check against the code.</p>${sendsHtml(
        `Sends ${TEXTS} ${to} Keys, tokens and passwords are taken out first.`,
      )}`,
    action: html`<button type="button" class="btn primary" data-aiuse="${baseUrl}" data-runner="${runner}" disabled="${testing !== '' && ''}">${
      testing ? html`${dashedRing(true)}Loading ${testing}…` : failed ? 'Try again' : 'Use this model'
    }</button>${!testing && result && !failed && answeredHtml(result.ms)}`,
    after: testing
      ? html`<p class="fine">The first answer can take a minute while the model loads.</p>`
      : failed
        ? errorHtml(result.error)
        : undefined,
  }
}

function answeredHtml(ms: number): Html {
  const slow = ms > SLOW_MS && ' · the first answer is slowest'
  return html`<span class="aiok" role="status">${icons.check}Answered in ${(ms / 1000).toFixed(1)}s${slow}</span>`
}
