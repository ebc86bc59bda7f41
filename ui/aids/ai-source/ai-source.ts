import { engineUrl } from '../../../common/engine-api.ts'
import { isLoopback, RUNNER_NAME } from '../../../common/model-servers.ts'
import type { LocalServer } from '../../../common/records/ai.ts'
import type { LocalModel } from '../../../common/records/settings.ts'
import { getJson } from '../../core/engine/requests.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw, redrawPane } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { thisMachine } from '../../kit/pieces/keys.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { loadSetupInfo, postSetup, setupState } from '../setup/setup-info.ts'
import { type AiTab, type AiView, chosenModels, EMPTY_FORM, hostOf, isSilent, serverAddress } from './ai-panes.ts'

/** Shared by the sheet and the settings, which both show the picker. */
export const aiState: Omit<AiView, 'info'> = { servers: null, looking: false, tab: null, form: { ...EMPTY_FORM } }

export const aiView = (): AiView => ({ ...aiState, info: setupState.info })

const NOT_SAVED = "Couldn't save that"

function refreshAiViews(): void {
  redraw('aisheet')
  redraw('settings')
}

let looks = 0

/** Searches for model servers at the default addresses, at the saved one, and at the one that the user has typed. */
export async function lookForLocalServers(typed = ''): Promise<LocalServer[]> {
  const { form } = aiState
  const address = serverAddress(typed)
  const look = ++looks
  aiState.looking = true
  refreshAiViews()
  const url = engineUrl('GET /api/ai/local', { custom: address || undefined })
  const reply = await getJson(url).catch(() => undefined)
  // A later search replaces this one.
  if (look !== looks) return aiState.servers?.slice() ?? []
  const found = reply?.servers ?? []
  const servers = found.filter((server, at) => found.findIndex(({ baseUrl }) => baseUrl === server.baseUrl) === at)
  Object.assign(aiState, { looking: false, servers })
  aidsState.localServers = servers
  if (address) {
    const answered = servers.some(({ baseUrl }) => baseUrl === address)
    form.customError = answered ? '' : `Nothing answered at ${address}.`
    if (answered) chooseServer(address)
  }
  refreshAiViews()
  redraw('strip')
  return servers
}

/** Several views may request a search at the same time. */
export function lookUnlessLooking(): void {
  if (!aiState.looking) void lookForLocalServers()
}

function chooseServer(server: string): void {
  if (server !== aiState.form.server) Object.assign(aiState.form, { server, model: '', fileModel: '', result: null })
}

/** Requests the AI texts of a change again, after the AI source has changed. */
export type WriteAgain = (changeId: string, retry: boolean) => Promise<void>

let writeAgain: WriteAgain

/** Does nothing on the Codebase page, which has no AI texts. */
async function writeOpenAgain(retry = false): Promise<void> {
  const { openId } = pageState
  if (openId && openId !== 'atlas') await writeAgain(openId, retry)
}

let closeSheet = () => {}

/** Sets the function that closes the sheet once a source was selected. */
export function onChosen(close: () => void): void {
  closeSheet = close
}

export async function useHostedAi(): Promise<void> {
  const { ok } = await postSetup(engineUrl('POST /api/ai'), { provider: 'hosted' })
  await loadSetupInfo()
  if (ok) {
    aiState.tab = null
    closeSheet()
  }
  toast(ok ? `Using ${setupState.info?.ownKey ? 'your key' : 'Quillo AI'}` : NOT_SAVED)
  refreshAiViews()
  if (ok) await writeOpenAgain()
}

/** Returns false if the setting couldn't be saved. The user has already been told. */
export async function setAiOn(on: boolean): Promise<boolean> {
  const { ok } = await postSetup(engineUrl('POST /api/settings'), { ai: on })
  await loadSetupInfo()
  refreshAiViews()
  // The strip also renders the explanation. The header and the map show risks.
  for (const view of ['strip', 'header', 'map'] as const) redraw(view)
  if (!ok) {
    toast(NOT_SAVED)
    return false
  }
  void writeOpenAgain().then(redrawPane)
  return true
}

export async function turnAiOn(): Promise<void> {
  if (await setAiOn(true)) toast('Quillo AI is on')
}

async function retry(): Promise<void> {
  const { form } = aiState
  form.retryError = ''
  await lookForLocalServers()
  const info = await loadSetupInfo()
  if (info?.local && isSilent(info, aiState.servers)) {
    const { runner, baseUrl } = info.local
    form.retryError = `Couldn't reach ${RUNNER_NAME[runner]} at ${hostOf(baseUrl)}.`
  } else void writeOpenAgain(true)
  refreshAiViews()
}

/** Makes the engine test a model, which can take minutes, and save it if it answers. */
async function tryModel(baseUrl: string, runner: LocalModel['runner']): Promise<void> {
  const { form, servers } = aiState
  const server = servers?.find((each) => each.baseUrl === baseUrl)
  if (form.testing || !server) return
  const { model, fileModel } = chosenModels(server, setupState.info, form)
  Object.assign(form, { server: baseUrl, model, fileModel, testing: model, result: null })
  refreshAiViews()
  const choice = { provider: 'local' as const, runner, baseUrl, model, ...(fileModel && { fileModel }) }
  const reply = await postSetup(engineUrl('POST /api/ai'), choice)
  form.testing = ''
  if (reply.ok) {
    form.result = { ms: reply.ms ?? 0 }
    aiState.tab = null
    await loadSetupInfo()
    closeSheet()
    const place = isLoopback(baseUrl) ? thisMachine() : hostOf(baseUrl)
    toast(`Using ${model} on ${place}`, { label: 'Regenerate summaries', run: () => void writeOpenAgain(true) })
    void writeOpenAgain()
  } else {
    const error = reply.error || 'Something went wrong.'
    form.result = { error }
    if (!document.querySelector('.aipane')) toast(`Couldn't use ${model}: ${error}`)
    if (error.startsWith("Couldn't reach")) void lookForLocalServers(form.custom)
  }
  refreshAiViews()
}

const textIn = (field: HTMLElement) => (field as HTMLInputElement | HTMLSelectElement).value

/** Handles the events of the picker, wherever it is shown. */
export function startAiSource(write: WriteAgain): void {
  writeAgain = write
  const { form } = aiState
  const clicks: Record<string, () => void> = {
    again: () => void lookForLocalServers(form.custom),
    look: lookAtCustom,
    retry: () => void retry(),
    hosted: () => void useHostedAi(),
    copy: () => void copyText('ollama pull ', 'Copied'),
  }
  on('click', '[data-ai]', ({ dataset }) => clicks[dataset.ai!]!())
  on('click', '[data-aiuse]', ({ dataset }) => {
    void tryModel(dataset.aiuse!, dataset.runner as LocalModel['runner'])
  })
  on('click', '[data-aitab]', ({ dataset }) => {
    aiState.tab = dataset.aitab as AiTab
    if (aiState.tab === 'local' && !aiState.servers) lookUnlessLooking()
    refreshAiViews()
  })
  on('change', '[data-aiserver]', (field) => {
    chooseServer(textIn(field))
    refreshAiViews()
  })
  on('change', '[data-aimodel]', (field) => {
    Object.assign(form, { model: textIn(field), result: null })
    refreshAiViews()
  })
  on('change', '[data-aifilemodel]', (field) => {
    form.fileModel = textIn(field)
    refreshAiViews()
  })
  on('toggle', '.aicustom', (el) => {
    form.customOpen = (el as HTMLDetailsElement).open
  })
  on('input', '[data-aicustom]', (field) => {
    form.custom = textIn(field)
    field.removeAttribute('aria-invalid')
  })
  on('keydown', '[data-aicustom]', (_, event) => {
    if ((event as KeyboardEvent).key !== 'Enter') return
    event.preventDefault()
    lookAtCustom()
  })
}

function lookAtCustom(): void {
  if (aiState.form.custom.trim()) void lookForLocalServers(aiState.form.custom)
}
