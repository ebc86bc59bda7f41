import { browserKeys } from './aids/browser/page-keys.ts'
import { startAids } from './aids/start.ts'
import { dispatchShortcut } from './commands/dispatch.ts'
import { holdPane, noteKeyboard } from './commands/keys/input-mode.ts'
import { startKeys } from './commands/keys/start.ts'
import { startMoves } from './commands/moves/start.ts'
import { openPalette, startPalette } from './commands/palette/start.ts'
import { startWindowEvents } from './commands/window-events.ts'
import { startModalFocus, trapTab } from './core/modal-focus.ts'
import { onKeys } from './kit/events.ts'
import { startTips } from './kit/tips.ts'
import { refKeys } from './review/embeds/ref-card.ts'
import { startReview } from './review/start.ts'
import { startChanges } from './shell/changes/start.ts'
import { startCodebase } from './shell/codebase/start.ts'
import { startFiles } from './shell/files/start.ts'
import { startFoot } from './shell/foot.ts'
import { startHeader } from './shell/header/start.ts'
import { startLayout } from './shell/layout/start.ts'
import { startNotices } from './shell/notices/badge.ts'
import { startBookkeeping } from './shell/open/bookkeeping.ts'
import { startPageErrors } from './shell/page-errors.ts'
import { startProject } from './shell/project/start.ts'
import { startTheme } from './shell/project/theme.ts'
import { startLoading, startPage } from './shell/start-up.ts'
import { startUpdateBanner } from './shell/update-banner.ts'

// Each room fills its port, and registers its views and handlers.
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
startReview()
startAids()

// The order counts: each may keep a key from those after it.
for (const run of [noteKeyboard, browserKeys, refKeys, holdPane, dispatchShortcut, trapTab]) onKeys(run)

startPage()
