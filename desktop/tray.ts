import { join } from 'node:path'
import { engineUrl } from '../common/engine-api.ts'
import type { AgentSession } from '../common/records/agents.ts'
import type { ChangesReply, WorkItem } from '../common/records/work.ts'
import { findEngine, getFromEngine } from '../src/base/state/engine-client.ts'
import { PKG_ROOT } from '../src/base/state/home.ts'
import { type App, NAME } from './context.ts'
import { takesFeedback } from './mail.ts'
import type { Row } from './shell/shell.ts'
import { updateItem } from './update-dialogs.ts'

const REFRESH_MS = 15_000
const MAX_ROWS = 5
const MAX_TITLE = 40

/** Changes with an agent or new answers, in the engine's order: those that wait for the user, and those in progress. */
export interface TrayLists {
  waiting: WorkItem[]
  working: WorkItem[]
}

/** Creates the tray icon, with a dot while changes wait for the user. Returns a function that updates the dot. */
export function installTray(app: App): () => void {
  const { shell } = app
  const tray = shell.makeTray(join(PKG_ROOT, 'desktop/assets/trayTemplate.png'), NAME, async () => {
    const lists = await trayState()
    tray.popUp(trayRows(app, lists))
  })
  async function refreshDot(): Promise<void> {
    const { waiting } = await trayState()
    tray.setTitle(waiting.length > 0 ? '•' : '')
  }
  setInterval(refreshDot, REFRESH_MS)
  void refreshDot()
  return () => void refreshDot()
}

/** Gets the changes from the running engine, which may not be the window's. Returns empty lists on failure. */
async function trayState(): Promise<TrayLists> {
  try {
    const engine = findEngine()
    if (!engine) return { waiting: [], working: [] }
    const { status, text } = await getFromEngine(engine, engineUrl('GET /api/sessions'), 2000)
    if (status !== 200) return { waiting: [], working: [] }
    return sortChanges(JSON.parse(text))
  } catch {
    return { waiting: [], working: [] }
  }
}

export function sortChanges({ sessions: changes, archived }: Pick<ChangesReply, 'sessions' | 'archived'>): TrayLists {
  const live = changes.filter(
    ({ id, agents = [], newAnswers }) => !Object.hasOwn(archived, id) && (agents.length > 0 || newAnswers > 0),
  )
  const waits = ({ agents = [], newAnswers }: WorkItem) => newAnswers > 0 || !agents.some(isWorking)
  return { waiting: live.filter(waits), working: live.filter((change) => !waits(change)) }
}

const isWorking = ({ state, asks }: AgentSession): boolean => state === 'working' && !asks

export function trayRows(app: App, { waiting, working }: TrayLists): Row[] {
  const { shell, window } = app
  const changeRow = (mark: string, change: WorkItem): Row => ({
    label: `${mark}  ${titleOf(change)}`,
    run: () => window.tell('quillmap:open-change', change.id),
  })
  const changes = [
    ...waiting.map((change) => changeRow(change.newAnswers > 0 ? '✓' : '●', change)),
    ...working.map((change) => changeRow('◐', change)),
  ].slice(0, MAX_ROWS)
  const { phase } = app.updater?.state() ?? {}
  const atLogin = shell.openAtLogin()
  return [
    ...(waiting.length > 0
      ? [
          {
            label: `${waiting.length} ${waiting.length === 1 ? 'change' : 'changes'} waiting for you`,
            disabled: true,
          } as const,
        ]
      : []),
    ...changes,
    ...(changes.length > 0 ? [{ separator: true } as const] : []),
    { label: `Open ${NAME}`, run: () => window.show() },
    ...(phase === 'ready' || phase === 'manual' ? [updateItem(app)] : []),
    { label: 'Settings…', keys: 'CommandOrControl+,', run: () => window.tell('quillmap:settings') },
    { label: 'Run setup again…', run: () => window.show('#setup') },
    ...(takesFeedback() ? [{ label: 'Send feedback…', run: () => window.tell('quillmap:feedback', 'tray') }] : []),
    { label: 'Save diagnostics…', run: () => void app.saveDiagnostics() },
    { label: 'Open at login', checked: atLogin, run: () => shell.setOpenAtLogin(!atLogin) },
    { separator: true },
    { label: `Quit ${NAME}`, keys: 'Command+Q', run: () => app.quit() },
  ]
}

function titleOf({ branch, pr }: Pick<WorkItem, 'branch' | 'pr'>): string {
  const title = pr?.title.replace(/^\w+(\([^)]*\))?!?:\s*/, '') || branch.split('/').at(-1) || branch
  const letters = [...title]
  return letters.length > MAX_TITLE ? `${letters.slice(0, MAX_TITLE - 1).join('')}…` : title
}
