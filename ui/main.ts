import { browserKeys } from './aids/browser/page-keys.ts'
import { insideReview } from './aids/inside-review.ts'
import { startAids } from './aids/start.ts'
import { dispatchShortcut } from './commands/dispatch.ts'
import { holdPane, noteKeyboard } from './commands/keys/input-mode.ts'
import { startKeys } from './commands/keys/start.ts'
import { takeLateLetters } from './commands/keys/typing-on.ts'
import { startMoves } from './commands/moves/start.ts'
import { openPalette, startPalette } from './commands/palette/start.ts'
import { startWindowEvents } from './commands/window-events.ts'
import { startModalFocus, trapTab } from './core/layers/modal-focus.ts'
import { startTheme } from './core/theme.ts'
import { onKeys } from './kit/events.ts'
import { startTips } from './kit/tips.ts'
import { refKeys } from './review/embeds/ref-card.ts'
import { startReview } from './review/start.ts'
import { startChanges } from './shell/changes/start.ts'
import { startCodebase } from './shell/codebase/start.ts'
import { startFiles } from './shell/files/start.ts'
import { startFoot } from './shell/foot.ts'
import { startHeader } from './shell/header/start.ts'
import { reveal, startLayout } from './shell/layout/start.ts'
import { startNotices } from './shell/notices/badge.ts'
import { notify } from './shell/notices/notify.ts'
import { applyChanges, openFirstVisible, startBookkeeping } from './shell/open/bookkeeping.ts'
import { notificationsOn } from './shell/open/old-and-new.ts'
import { loadCurrentView, refreshComments } from './shell/open/view.ts'
import { startPageErrors } from './shell/page-errors.ts'
import { pickProject, startProject } from './shell/project/start.ts'
import { startLoading, startPage } from './shell/start-up.ts'
import { startUpdateBanner } from './shell/update-banner.ts'

/** Functions that lower layers need from the shell. */
const shell = {
  showPane: () => reveal('panel'),
  refreshComments,
  applyChanges,
  loadCurrentView,
  openFirstVisible,
  pickProject,
  notify,
  notificationsOn,
}

// Each of these registers views and event handlers.
startPageErrors()
startTheme()
startTips()
startModalFocus()
startBookkeeping()
startLoading()
startProject()
startFoot()
startNotices()
startUpdateBanner()
startWindowEvents()
startChanges()
startHeader()
startFiles()
startLayout()
startKeys((text) => openPalette('all', text))
startMoves()
startPalette()
startCodebase()
startReview({ ...shell, ...insideReview })
startAids(shell)

// The order matters: each handler can keep a key from the next ones.
for (const run of [noteKeyboard, takeLateLetters, browserKeys, refKeys, holdPane, dispatchShortcut, trapTab])
  onKeys(run)

startPage()
