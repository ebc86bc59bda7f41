import type { WorkItem } from '../../../common/records/work.ts'
import { sendsNotifications } from '../../core/engine/attention.ts'
import { batch } from '../../core/notices.ts'
import { renderAll } from '../../core/state/redraw.ts'
import { desktop, pageState } from '../../core/state/state.ts'
import { setSelectionPath } from '../../review/model/selection.ts'
import { openAgentTab } from '../../review/talk/agent-tab.ts'
import { openChange } from '../open/open-change.ts'
import { loadCurrentView } from '../open/view.ts'

/** Shows a system notification. In a browser, `shown` is called after a click has opened the change. */
export function notify(title: string, body: string, changeId: string, shown?: () => void): void {
  if (desktop) {
    desktop.notify({ title, body, session: changeId })
    return
  }
  if (!sendsNotifications()) return
  new Notification(title, { body }).onclick = () => {
    window.focus()
    void openFromOutside(changeId, shown)
  }
}

/** Combines several changes in one notification, which opens the first of them. Leaves out those without `isNews`. */
export const tellOfChanges = (
  noticeOf: (changes: WorkItem[]) => { title: string; body: string },
  isNews: (change: WorkItem) => boolean = () => true,
) =>
  batch<WorkItem>((found) => {
    const changes = found.filter(isNews)
    const [first] = changes
    if (!first) return
    const { title, body } = noticeOf(changes)
    notify(title, body, first.id)
  })

const AGENT = '#agent'

/** The change that was requested before the list had loaded. */
let early: string | undefined

/** Opens a change. If "#agent" follows its id, also shows its conversation. */
export async function openFromOutside(changeId: string, shown?: () => void): Promise<void> {
  const atAgent = changeId.endsWith(AGENT)
  const id = atAgent ? changeId.slice(0, -AGENT.length) : changeId
  if (pageState.openId === null) early = changeId
  if (!pageState.changes.some((change) => change.id === id)) return
  openChange(id)
  setSelectionPath([])
  // The change may have to be loaded first.
  await loadCurrentView()
  if (pageState.openId !== id) return
  renderAll()
  if (atAgent) openAgentTab(false)
  shown?.()
}

/** Opens the change that was requested too early. Must be called once the first list has loaded. */
export async function openEarly(): Promise<void> {
  if (early) await openFromOutside(early)
  early = undefined
}
