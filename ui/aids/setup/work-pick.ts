import { engineUrl } from '../../../common/engine-api.ts'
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
import { higherLayers } from '../higher-layers.ts'
import { sheetState, type WorkPick } from './state.ts'
import { pickedChanges, pickTexts } from './work-pick-step.ts'

/**
 * Waits until the engine has checked all changes, and returns those of a project to pick from. Returns "few" if setup
 * can skip this step, and undefined if `isAwaited` has become false.
 */
export async function offerWork(
  repo: string,
  inFlow: boolean,
  isAwaited: () => boolean,
): Promise<Required<Pick<WorkPick, 'ids' | 'on'>> | 'few' | undefined> {
  const reply = await getJson(engineUrl('GET /api/sessions/checked')).catch(() => undefined)
  if (!isAwaited()) return undefined
  if (reply?.sessions) await higherLayers.applyChanges(reply.sessions)
  if (!isAwaited()) return undefined
  const offered = pickable(pageState.changes, repo)
  if (inFlow && offered.length <= PICK_ABOVE) return 'few'
  const loaded = offered.filter((change) => !change.older)
  const first = new Set(firstPicks(offered, Date.now()))
  const ticked = loaded.filter(({ id }) => !archivedChanges.has(id) && (!inFlow || first.has(id)))
  const older = offered.filter((change) => change.older)
  return { ids: [...loaded, ...older].map(({ id }) => id), on: new Set(ticked.map(({ id }) => id)) }
}

/** A selection only updates the texts, because redrawing a long list takes time. */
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

/** Lists the selected changes, and archives the others. Returns a function that reports this and offers to undo it. */
export function applyPicks(pick: WorkPick): () => void {
  const before = new Map(archivedChanges)
  const offered = pickedChanges(pick, pageState.changes)
  const shown = offered.filter(({ id }) => pick.on.has(id))
  // Add all of them. Changes that are loaded now may only be so because they are open, recent or being worked on.
  const picked = shown.map(({ id }) => id)
  const older = shown.flatMap((change) => (change.older ? change.id : []))
  for (const change of offered) {
    const { id, older } = change
    if (pick.on.has(id)) archivedChanges.delete(id)
    else if (!older && !archivedChanges.has(id)) archivedChanges.set(id, archiveEntry(change))
  }
  void storeArchiveList()
  void addWork(picked, true)
  const hidden = offered.length - shown.length
  usageEvent('work picked', { from: pick.inFlow ? 'setup' : 'menu', shown: shown.length, hidden })
  // The open change has been archived.
  if (pageState.openId !== null && archivedChanges.has(pageState.openId)) higherLayers.openFirstVisible()
  const count = plural(shown.length, 'change')
  const text = hidden > 0 ? `Showing ${count} of ${offered.length}` : `Showing all ${count}`
  return () => toast(text, { label: 'Undo', run: () => takeBack(before, older) })
}

/** `loaded` are the changes that were added by this pick. Others may have been added before, and stay. */
function takeBack(before: typeof archivedChanges, loaded: readonly string[]): void {
  archivedChanges.clear()
  for (const [id, entry] of before) archivedChanges.set(id, entry)
  void storeArchiveList()
  void addWork(loaded, false)
  void higherLayers.applyChanges(pageState.changes)
}
