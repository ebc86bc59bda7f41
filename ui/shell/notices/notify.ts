import type { WorkItem } from '../../../common/records/work.ts'
import { sendsNotifications } from '../../core/engine/attention.ts'
import { batch } from '../../core/notices.ts'
import { renderAll } from '../../core/state/redraw.ts'
import { desktop, pageState } from '../../core/state/state.ts'
import { setSelectionPath } from '../../review/model/selection.ts'
import { openAgentTab } from '../../review/talk/agent-tab.ts'
import { openChange } from '../open/open-change.ts'
import { loadCurrentView } from '../open/view.ts'

/** Tells the person outside of the page. In a browser `shown` runs once a click has opened the change. */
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

/** Tells of several changes together, and opens the first. */
export const tellOfChanges = (noticeOf: (changes: WorkItem[]) => { title: string; body: string }) =>
  batch<WorkItem>((changes) => {
    const { title, body } = noticeOf(changes)
    notify(title, body, changes[0]!.id)
  })

const AGENT = '#agent'

/** What was asked for before there was a list of changes. */
let early: string | undefined

/** Opens a change; with "#agent" behind its id, at its conversation. */
export async function openFromOutside(changeId: string, shown?: () => void): Promise<void> {
  const atAgent = changeId.endsWith(AGENT)
  const id = atAgent ? changeId.slice(0, -AGENT.length) : changeId
  if (pageState.openId === null) early = changeId
  if (!pageState.changes.some((change) => change.id === id)) return
  openChange(id)
  setSelectionPath([])
  // It may have to be loaded first.
  await loadCurrentView()
  if (pageState.openId !== id) return
  renderAll()
  if (atAgent) openAgentTab(false)
  shown?.()
}

/** Opens what was asked for too early. Call it when the first list of changes is there. */
export async function openEarly(): Promise<void> {
  if (early) await openFromOutside(early)
  early = undefined
}
