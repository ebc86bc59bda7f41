import type { WorkItem } from '../../../common/records/work.ts'
import { archiveEntry } from '../../core/archive-entry.ts'
import { storeArchiveList } from '../../core/archive-list.ts'
import { addWork, usageEvent } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { redraw } from '../../core/state/redraw.ts'
import { archivedChanges, pageState } from '../../core/state/state.ts'
import { firstPicks, PICK_ABOVE, pickable } from '../../core/work-pick.ts'
import { on } from '../../kit/events.ts'
import { byId } from '../../kit/markup/elements.ts'
import { plural } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { upstairs } from '../upstairs.ts'
import { sheetState, type WorkPick } from './state.ts'
import { pickedChanges, pickTexts } from './work-pick-step.ts'

/**
 * The project's changes to pick from, once the engine has looked at them all: "few" when there is nothing to ask in the
 * flow of setup. Nothing when nobody waits for them any more.
 */
export async function offerWork(
  repo: string,
  inFlow: boolean,
  isAwaited: () => boolean,
): Promise<Required<Pick<WorkPick, 'ids' | 'on'>> | 'few' | undefined> {
  const reply = await getJson<{ sessions?: WorkItem[] }>('/api/sessions/checked').catch(() => undefined)
  if (!isAwaited()) return undefined
  if (reply?.sessions) await upstairs.applySessions(reply.sessions)
  if (!isAwaited()) return undefined
  const offered = pickable(pageState.changes, repo)
  if (inFlow && offered.length <= PICK_ABOVE) return 'few'
  const loaded = offered.filter((change) => !change.older)
  const first = new Set(firstPicks(offered, Date.now()))
  const ticked = loaded.filter(({ id }) => !archivedChanges.has(id) && (!inFlow || first.has(id)))
  const older = offered.filter((change) => change.older)
  return { ids: [...loaded, ...older].map(({ id }) => id), on: new Set(ticked.map(({ id }) => id)) }
}

/** Hears what is ticked. A tick writes three texts anew, and not the list, which may be long. */
export function startPicks(): void {
  on('change', '#pickRows [data-pick]', (box) => {
    const pick = sheetState.setup?.pick
    if (!pick) return
    if ((box as HTMLInputElement).checked) pick.on.add(box.dataset.pick!)
    else pick.on.delete(box.dataset.pick!)
    for (const [id, text] of Object.entries(pickTexts(pick, pageState.changes))) byId(id).textContent = text
  })
  on('click', '#pickAll', () => {
    const pick = sheetState.setup?.pick
    if (!pick) return
    const all = pickedChanges(pick, pageState.changes).map(({ id }) => id)
    pick.on = new Set(all.every((id) => pick.on.has(id)) ? [] : all)
    redraw('setup')
  })
}

/** Has the page list what was ticked. Gives what tells the person so, and lets them take it back. */
export function applyPicks(pick: WorkPick): () => void {
  const before = new Map(archivedChanges)
  const offered = pickedChanges(pick, pageState.changes)
  const shown = offered.filter(({ id }) => pick.on.has(id))
  // All of them: what is loaded now may be so only while it is open, worked on, or among the latest.
  const picked = shown.map(({ id }) => id)
  const older = shown.flatMap((change) => (change.older ? change.id : []))
  for (const change of offered) {
    const { id, older } = change
    if (pick.on.has(id)) archivedChanges.delete(id)
    else if (!older && !archivedChanges.has(id)) archivedChanges.set(id, archiveEntry(change))
  }
  void storeArchiveList()
  void addWork(picked, true).then((ok) => ok || toast('Couldn’t load the older changes you picked'))
  const hidden = offered.length - shown.length
  usageEvent('work picked', { from: pick.inFlow ? 'setup' : 'menu', shown: shown.length, hidden })
  // What was open is put away.
  if (pageState.openId !== null && archivedChanges.has(pageState.openId)) upstairs.openFirstVisible()
  const count = plural(shown.length, 'change')
  const text = hidden > 0 ? `Showing ${count} of ${offered.length}` : `Showing all ${count}`
  return () => toast(text, { label: 'Undo', run: () => takeBack(before, older) })
}

/** The others may have been picked before, too: they stay. */
function takeBack(before: typeof archivedChanges, loaded: readonly string[]): void {
  archivedChanges.clear()
  for (const [id, entry] of before) archivedChanges.set(id, entry)
  void storeArchiveList()
  void addWork(loaded, false)
  void upstairs.applySessions(pageState.changes)
}
