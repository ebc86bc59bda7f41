import { isOpenRisk, riskState, riskWalkLink, shownRisks, tourRisks } from '../../core/risk-model.ts'
import { tourState } from '../../core/walk-model.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { mustRiskCardsHtml, riskStatusHtml, worthCheckingHtml } from './risk-cards.ts'

/** Renders the risks to fix before merging in the code of the open walkthrough. */
export function walkMustRisksHtml(): Html {
  const musts = tourRisks().filter(({ tier }) => tier === 'must')
  return musts.length > 0 ? html`<section class="psec">${mustRiskCardsHtml(musts, riskWalkLink)}</section>` : html``
}

/** Renders the risks worth a check. `expanded` shows their whole text, and no message if there are none. */
export function walkWorthCheckingHtml(expanded: boolean, files: number): Html {
  const risks = tourRisks()
  const checks = risks.filter(({ tier }) => tier === 'check')
  const status = riskStatusHtml(risks.length, files)
  if (checks.length > 0) return worthCheckingHtml(checks, riskWalkLink, status, { clamp: !expanded })
  const isSaid = status.text !== '' && (!expanded || riskState()?.state === 'error')
  return isSaid ? html`<section class="psec">${status}</section>` : html``
}

/** Links to the other walkthroughs of the change if they have open risks. */
export function otherPartsRiskRow(): Html {
  const part = tourState.tour?.part
  const isElsewhere = (other?: number) => part !== undefined && other !== undefined && other !== part
  const others = shownRisks().filter((risk) => isElsewhere(risk.part) && isOpenRisk(risk))
  if (others.length === 0) return html``
  return html`<button class="hrow" data-rparts><span class="text">${others.length} still to check in other walkthroughs</span><span class="end">All walkthroughs ›</span></button>`
}

/** Counts the open risks of a part. Starts with a separator. */
export function partRiskCounts(part: number): Html {
  const open = shownRisks().filter((risk) => risk.part === part && isOpenRisk(risk))
  const musts = open.filter(({ tier }) => tier === 'must').length
  const checks = open.length - musts
  return html`${musts > 0 && html` · <span class="bad">${musts} before merge</span>`}${
    checks > 0 && html` · <span class="need">${checks} to check</span>`
  }`
}
