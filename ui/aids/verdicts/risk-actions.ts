import { engineUrl } from '../../../common/engine-api.ts'
import type { CommentRequest } from '../../../common/records/comments.ts'
import type { Risk, RiskMark } from '../../../common/records/risks.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { shortPath } from '../../core/change/change-words.ts'
import { usageEvent } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { saveMarks } from '../../core/engine/save-marks.ts'
import {
  keepMark,
  placeLink,
  riskCache,
  riskLine,
  riskMark,
  riskState,
  riskStepIndex,
  stepCheckRisks,
  stepRisks,
} from '../../core/risk-model.ts'
import { redrawPane } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { viewedState } from '../../core/viewed.ts'
import { tourState } from '../../core/walk-model.ts'
import { byId } from '../../kit/markup/elements.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { toggle } from '../../kit/toggle.ts'
import { setSinceMode } from '../../review/diff/since.ts'
import { scrollIntoPane } from '../../review/model/scroll.ts'
import { codeAt, nodeById, openFileAt } from '../../review/model/selection.ts'
import { defaultSendTo, newConversationToast, newKind, recipients } from '../../review/talk/sending/agents.ts'
import { withdrawComment } from '../../review/talk/sending/comment-actions.ts'
import { currentFixAction } from '../../review/talk/sending/send-action.ts'
import { plainText } from '../../text/inline.ts'
import { higherLayers } from '../higher-layers.ts'
import { drawRisks, loadRisks } from '../risks/risk-loader.ts'
import { riskView } from '../risks/state.ts'
import { askAgent } from '../walks/walking/ask-agent.ts'
import { leaveWalkthrough } from '../walks/walking/leaving.ts'
import { goToStep } from '../walks/walking/steps.ts'

const riskOf = (key: string, changeId = pageState.openId ?? '') =>
  riskCache.get(changeId)?.risks?.risks.find((risk) => risk.key === key)

/** Saves the user's verdict on a risk. Null removes it. */
export function markRisk(key: string, mark: RiskMark | null, { undoable = true } = {}): void {
  if (pageState.openId) void saveMark(pageState.openId, key, mark, undoable)
}

async function saveMark(changeId: string, key: string, mark: RiskMark | null, undoable: boolean): Promise<void> {
  const risk = riskOf(key, changeId)
  if (exportedPage || !risk) return
  const before = riskCache.get(changeId)?.marks?.[key] ?? null
  keepMark(changeId, key, mark)
  if (mark === 'checked') riskView.openRiskItems.delete(key)
  if (changeId === pageState.openId) drawRisks()
  if (mark) usageEvent('risk', { level: risk.tier, kind: risk.kind, action: mark })
  const again = () => void saveMark(changeId, key, mark, false)
  const isKept = await saveMarks(engineUrl('POST /api/risk-mark', { s: changeId }), { key, mark }, { changeId, again })
  if (!isKept) await loadRisks(changeId)
  else if (mark === 'wrong' && undoable)
    toast('Marked not a problem', { label: 'Undo', run: () => void saveMark(changeId, key, before, false) })
}

/** Asks an agent to check and fix a risk. Copies the request if there is no agent. */
export async function askToFixRisk(key: string): Promise<void> {
  const { openId: changeId } = pageState
  const risk = riskOf(key)
  if (exportedPage || !changeId || !risk) return
  const text = fixRequest(risk)
  if (currentFixAction().mode === 'copy') {
    await copyText(text, 'Copied. Paste it into your agent.')
    return
  }
  const id = `${changeId}|${key}`
  const { fixesUnderWay } = riskView
  if (fixesUnderWay.has(id)) return
  fixesUnderWay.add(id)
  redrawPane()
  await sendFixRequest(changeId, risk, text)
  fixesUnderWay.delete(id)
  redrawPane()
}

function fixRequest(risk: Risk): string {
  const { file, line } = risk.cite[0] ?? { file: risk.file, line: riskLine(risk) }
  return `Quillo flagged: "${risk.text}" at ${file}${line ? `:${line}` : ''}. Check it, and fix it if it is real.`
}

async function sendFixRequest(changeId: string, risk: Risk, text: string): Promise<void> {
  const { key, tier, kind, headline } = risk
  const who = recipients()
  const to = defaultSendTo(who)
  const start = newKind(to, who)
  const body: CommentRequest = {
    text,
    target: targetOf(risk),
    ...(start ? { start } : { to: to || undefined }),
    source: { kind: 'risk', key, headline, about: kind },
  }
  const reply = await postJson(engineUrl('POST /api/comments', { s: changeId }), body, "Couldn't send it")
  if (!reply.ok) {
    toast(reply.error!)
    return
  }
  usageEvent('risk', { level: tier, kind, action: 'sent' })
  await higherLayers.refreshComments(changeId)
  if (start) {
    const isQueued = reply.queued === true
    toast(newConversationToast(start, isQueued) + (isQueued ? '' : ' to fix it'))
    return
  }
  const agent = who.agents.find((each) => each.key === to)
  const undo = { label: 'Undo', run: () => void withdrawComment(reply.id!) }
  toast(agent ? `Sent to ${agent.name}` : 'Saved for the next agent here', undo)
}

function targetOf(risk: Risk): CommentRequest['target'] {
  const { file } = risk
  const line = riskLine(risk)
  const nodeId = `file:${file}`
  return {
    file,
    line,
    label: shortPath(file),
    nodeId: nodeById(nodeId)?.id,
    code: line ? codeAt(filesByPath(pageState.analysis!).get(file)?.hunks ?? [], line) : undefined,
  }
}

/** Prepares a question to the agent about a risk. */
export function askAboutRisk(key: string): void {
  const risk = riskOf(key)
  if (risk) askAgent(`About ${placeLink(risk.file, riskLine(risk)).label}: ${plainText(risk.text)} Is this handled? `)
}

/** Shows a risk in its step of the open walkthrough, or else in its file. */
export function goToRisk(key: string): void {
  const risk = riskOf(key)
  if (!risk) return
  if (risk.tier === 'check') riskView.openRiskItems.add(key)
  const { tour } = tourState
  const step = tour && !tour.sub ? riskStepIndex(risk) : 0
  if (step > 0) {
    goToStep(step)
    return
  }
  leaveWalkthrough()
  const { file } = risk
  if (viewedState(file) === 'changed') setSinceMode(file, 'whole')
  openFileAt(file, riskLine(risk), { compose: false })
  const pane = byId('pane')
  const card = pane.querySelector(`[data-risk="${key}"]`)
  if (!card) return
  const { top, height } = pane.getBoundingClientRect()
  pane.scrollTop += card.getBoundingClientRect().top - top - height / 4
  scrollIntoPane(card)
}

/** Expands or collapses a risk in the diff. */
export function toggleRiskItem(key: string): void {
  const { openRiskItems } = riskView
  toggle(openRiskItems, key)
  redrawPane()
}

/** Expands the risks worth a check in the current step, or collapses them if all are expanded. */
export function toggleStepChecks(): void {
  const { openRiskItems } = riskView
  const keys = stepCheckRisks().map((risk) => risk.key)
  const areOpen = keys.every((key) => openRiskItems.has(key))
  for (const key of keys) {
    if (areOpen) openRiskItems.delete(key)
    else openRiskItems.add(key)
  }
  redrawPane()
}

/** Marks the next risk of the current step as checked. If all are marked, removes the mark of the first one. */
export function markNextStepRisk(): void {
  const risks = stepRisks()
  const risk = risks.find(({ key }) => !riskMark(key)) ?? risks[0]
  if (risk) markRisk(risk.key, riskMark(risk.key) ? null : 'checked')
}

/** Searches for risks in the open change. `force` repeats a failed search. */
export function lookForRisks(force: boolean): void {
  if (riskState()) void loadRisks(pageState.openId!, { go: true, force })
}
