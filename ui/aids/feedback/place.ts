import type { FeedbackContext } from '../../../common/records/feedback.ts'
import { changeOpen, currentChange } from '../../core/change/changes.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { pageState, themeState } from '../../core/state/state.ts'
import { tourState } from '../../core/walk-model.ts'
import { nodeById } from '../../review/model/selection.ts'
import { setupOpen } from '../setup/setup-sheet.ts'

/** Where the person is, in words from a fixed list and counts: nothing of theirs is named. */
export function feedbackPlace(): Partial<FeedbackContext> {
  const { theme } = themeState
  const dark = matchMedia('(prefers-color-scheme: dark)').matches
  const change = currentChange()
  const [agent] = change?.agents ?? []
  const view = viewNow()
  return {
    view,
    theme: theme === 'system' ? (dark ? 'dark' : 'light') : theme,
    ...(agent && { agent: agent.kind, agentState: agent.state }),
    ...((view === 'map' || view === 'browser') && {
      panel: tourState.tour ? 'walkthrough' : reviewState.agentTab ? 'agent' : pageState.tab,
      selection: selectionNow(),
      changeFiles: pageState.A!.files.length,
      analysis: change?.pending ? 'analyzing' : 'ready',
    }),
  }
}

function viewNow(): string {
  if (document.getElementById('settings')) return 'settings'
  if (setupOpen()) return 'setup'
  if (pageState.cur === 'atlas') return 'codebase'
  return changeOpen() ? aidsState.mainView : 'empty'
}

function selectionNow(): string | undefined {
  const node = pageState.sel ? nodeById(pageState.sel) : undefined
  if (node) return node.type === 'sink' ? node.sinkKind : node.type
  return pageState.target?.endLine ? 'lines' : undefined
}
