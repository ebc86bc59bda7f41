import { FEEDBACK_TO } from '../../common/build-settings.ts'
import { createAccountGate } from '../aids/account/account-sheet.ts'
import { lookForLocalServers } from '../aids/ai-source/ai-source.ts'
import { startFeedback } from '../aids/feedback/feedback.ts'
import { renderFixtures } from '../aids/fixtures/fixtures-page.ts'
import { seedMustRisks } from '../aids/risks/risk-loader.ts'
import { showUpdateState } from '../aids/settings/settings.ts'
import { loadSetupInfo } from '../aids/setup/setup-info.ts'
import { openSetup } from '../aids/setup/setup-sheet.ts'
import { fetchShares } from '../aids/walks/share/share-sheet.ts'
import { followEngine } from '../core/engine/engine-events.ts'
import { usageEvent } from '../core/engine/page-api.ts'
import { redraw, redrawPane } from '../core/state/redraw.ts'
import { desktop, exportedPage, fixturesMode, listFlags, pageState, prefsState } from '../core/state/state.ts'
import { tourState } from '../core/walk-model.ts'
import { byId } from '../kit/markup/elements.ts'
import { toast } from '../kit/toast.ts'
import { startEngineNews } from './engine-news.ts'
import { openEarly } from './notices/notify.ts'
import { applyChanges } from './open/bookkeeping.ts'
import { startOverlay } from './open/overlay.ts'
import { loadCurrentView } from './open/view.ts'

const ACCOUNT_CHECK_MS = 30 * 60_000
const LOCAL_MODELS_AFTER_MS = 3000
const POLL_MS = 300

export function startLoading(): void {
  startOverlay()
  startEngineNews()
}

/** Starts the page after all other modules have started. */
export function startPage(): void {
  usageEvent('app opened', { surface: desktop ? 'desktop' : 'browser' })
  document.body.classList.toggle('desktop', desktop !== undefined)
  desktop?.onUpdate?.((state) => showUpdateState(state))
  startAccount()
  if (exportedPage) void firstLoad()
  else if (fixturesMode) void showFixtures()
  else {
    void loadExtras()
    void followEngine(async () => {
      await firstLoad()
      welcome()
      void seedMustRisks()
    })
  }
}

function startAccount(): void {
  if (!exportedPage && !fixturesMode) {
    pageState.accountGate = createAccountGate(byId('account'), offerFeedback)
    if (FEEDBACK_TO !== '') offerFeedback()
  }
  byId('settingsBtn').hidden = exportedPage
  const { accountGate } = pageState
  if (!accountGate) {
    byId('account').hidden = true
    return
  }
  accountGate.check()
  setInterval(() => accountGate.check(), ACCOUNT_CHECK_MS)
}

/** Shows the feedback button, once feedback can be sent. */
function offerFeedback(): void {
  pageState.feedback ??= startFeedback()
  byId('feedbackBtn').hidden = false
}

async function firstLoad(): Promise<void> {
  await pageState.accountGate?.ready
  for (;;) {
    await applyChanges()
    if (!listFlags.looking) break
    await new Promise((done) => setTimeout(done, POLL_MS))
  }
  await loadCurrentView('start')
  await openEarly()
}

async function showFixtures(): Promise<void> {
  try {
    await renderFixtures()
  } catch (error) {
    console.error('fixtures failed', error)
    toast(`Fixtures failed: ${(error as Error).message}`)
  }
}

/** Loads data that the page doesn't need at first. */
async function loadExtras(): Promise<void> {
  setTimeout(() => void lookForLocalServers(), LOCAL_MODELS_AFTER_MS)
  void fetchShares().then(() => {
    if (tourState.tour) redrawPane()
  })
  const info = await loadSetupInfo()
  if (info) prefsState.prefs = info.prefs
  redraw('strip')
}

/** Opens the setup if there is no project, or if the URL requests it. */
function welcome(): void {
  if (listFlags.repoList.length > 0 && location.hash !== '#setup') return
  history.replaceState(null, '', location.pathname)
  openSetup('welcome')
}
