import type { RiskMark } from '../../../common/records/risks.ts'
import { redrawPane } from '../../core/state/redraw.ts'
import { tourState } from '../../core/walk-model.ts'
import { on } from '../../kit/events.ts'
import { openFileAt } from '../../review/model/selection.ts'
import { riskView } from '../risks/state.ts'
import { leaveWalkthrough } from '../walks/walking/leaving.ts'
import { askAboutRisk, askToFixRisk, goToRisk, lookForRisks, markRisk, toggleRiskItem } from './risk-actions.ts'

export function startRisks(): void {
  on('click', '#pane [data-rmark]', ({ dataset }) => markRisk(dataset.rmark!, (dataset.to || null) as RiskMark | null))
  on('click', '#pane [data-rfix]', ({ dataset }) => void askToFixRisk(dataset.rfix!))
  on('click', '#pane [data-rgo]', ({ dataset }) => goToRisk(dataset.rgo!))
  on('click', '#pane [data-rask]', ({ dataset }) => askAboutRisk(dataset.rask!))
  on('click', '#pane [data-ropen]', ({ dataset }) => toggleRiskItem(dataset.ropen!))
  on('click', '#pane [data-rmore]', () => show({ allMustsShown: true }))
  on('click', '#pane [data-rwrong]', () => show({ notAProblemOpen: !riskView.notAProblemOpen }))
  on('click', '#pane [data-rretry]', () => lookForRisks(true))
  on('click', '#pane [data-rlook]', () => lookForRisks(false))
  on('click', '#pane [data-rfile]', ({ dataset }) => {
    if (!tourState.tour?.sub) leaveWalkthrough()
    openFileAt(dataset.rfile!, Number(dataset.rline) || undefined, { compose: false })
  })
}

function show(what: Partial<typeof riskView>): void {
  Object.assign(riskView, what)
  redrawPane()
}
