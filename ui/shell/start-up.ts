import { currentChange } from '../core/changes.ts'
import { followEngine, onConnection, onEngine } from '../core/engine-events.ts'
import { pageApi } from '../core/page-api.ts'
import { fill } from '../core/ports.ts'
import { redraw, renderAll } from '../core/redraw.ts'
import { analysisCache, pageState } from '../core/state.ts'
import { byId } from '../kit/elements.ts'

/** Sets the page going, when all rooms have started. */
export function startPage(): void {
  fill('shell', { loadCurrentView })
  onEngine('sessions', (changes) => {
    pageState.sessions = changes
    redraw('list')
  })
  onEngine('analysis', ({ session }) => {
    if (session === pageState.cur) void loadCurrentView()
  })
  onConnection((state) => (byId('conn').hidden = state !== 'lost'))
  followEngine(async () => {
    pageState.sessions = await pageApi.sessions()
    pageState.cur = pageState.sessions[0]?.id ?? null
    redraw('list')
    await loadCurrentView()
  })
}

async function loadCurrentView(): Promise<void> {
  const change = currentChange()
  byId('reviewView').hidden = !change
  if (!change?.version) return
  const analysis = await pageApi.analysis(change.id)
  analysisCache.set(change.id, analysis)
  if (pageState.cur !== change.id) return
  pageState.A = analysis
  renderAll()
}
