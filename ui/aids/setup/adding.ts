import { engineUrl } from '../../../common/engine-api.ts'
import { usageEvent } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { redraw } from '../../core/state/redraw.ts'
import { desktop } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { loadSetupInfo, postSetup } from './setup-info.ts'
import { advanceSetup } from './setup-sheet.ts'
import { sheetState } from './state.ts'

/** Lets the user add a project by choosing, typing or dropping its folder. */
export function startAdding(): void {
  on('click', '#setupFolder', () => void chooseFolder())
  on('input', '#setupPath', (field) => {
    if (sheetState.setup) sheetState.setup.typed = (field as HTMLInputElement).value
  })
  on('submit', '#setupAdd', (_, event) => {
    event.preventDefault()
    const path = sheetState.setup?.typed.trim()
    if (path) void addProject(path)
  })
  on('click', '#setup [data-found]', ({ dataset }) => void addProject(dataset.found!))
  on('dragover', '#setup', (el, event) => {
    if (!desktop?.droppedPath || sheetState.setup?.step !== 'project') return
    event.preventDefault()
    el.classList.add('drop')
  })
  on('dragleave', '#setup', (el, event) => {
    if (!el.contains((event as DragEvent).relatedTarget as Node)) el.classList.remove('drop')
  })
  on('drop', '#setup', (el, event) => {
    event.preventDefault()
    el.classList.remove('drop')
    const [file] = (event as DragEvent).dataTransfer?.files ?? []
    const path = file && desktop?.droppedPath?.(file)
    if (path && sheetState.setup?.step === 'project') void addProject(path)
  })
}

async function chooseFolder(): Promise<void> {
  const path = await desktop?.pickFolder()
  if (path) await addProject(path)
}

/** Adds a project, and continues with its agents. Skips that if some are connected, except on the first run. */
async function addProject(path: string): Promise<void> {
  const own = sheetState.setup
  if (!own || own.busy) return
  Object.assign(own, { busy: true, error: undefined })
  redraw('setup')
  const reply = await postSetup(engineUrl('POST /api/repos'), { path })
  if (sheetState.setup !== own) return
  own.busy = false
  const { repo, name, already } = reply
  if (!reply.ok || !repo || already) {
    own.error = already ? `Already watching ${name}.` : (reply.error ?? 'Something went wrong.')
    redraw('setup')
    // The button was disabled during the request, which removed its focus.
    document.getElementById('setupPath')?.focus({ preventScroll: true })
    return
  }
  Object.assign(own, { repo, name })
  const info = await loadSetupInfo()
  if (sheetState.setup !== own) return
  if (!own.isFirst && info?.agents.some(({ connected }) => connected)) {
    await advanceSetup()
    return
  }
  own.step = 'agents'
  redraw('setup')
  usageEvent('setup step', { step: 'agents' })
  // Start the scan now, so that the Codebase page opens faster.
  getJson(engineUrl('GET /api/atlas', { repo })).catch(() => {})
}
