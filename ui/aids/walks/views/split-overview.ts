import type { WalkPart } from '../../../../common/records/walkthrough.ts'
import { walkableFiles } from '../../../core/change/changes.ts'
import { pageState } from '../../../core/state/state.ts'
import { viewedState } from '../../../core/viewed.ts'
import { type KeptPlan, partDone, tourState, walkPlanCache } from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { partRiskCounts } from '../../risks/walk-risks.ts'
import { shortModel } from '../../story/sources.ts'
import { agoShort } from '../../story/status.ts'
import { areaMinutes, changedAreas, partFolder } from '../walking/walk-words.ts'
import { writingHtml } from './walk-pieces.ts'

const partsNow = () => walkPlanCache.get(tourState.tour?.at ?? '')?.plan?.parts ?? []

/** Returns the part to continue with: the next one that isn't done, else the first one that isn't. */
export function nextOpenPart(after: number): { at: number; part: WalkPart } | undefined {
  const open = [...partsNow().entries()].filter(([at, part]) => at !== after && !partDone(part))
  const [at, part] = open.find(([at]) => at > after) ?? open[0] ?? []
  return at === undefined ? undefined : { at, part: part! }
}

/** Renders the parts of a change that is too big for a single walkthrough. */
export function renderSplitOverview(): Html {
  const kept = walkPlanCache.get(tourState.tour!.at)
  const files = plural(walkableFiles().length, 'file')
  return html`<section class="psec whero"><p class="eyebrow">Walkthrough</p>${
    kept?.plan ? partsHtml(kept.plan, files) : unsplitHtml(kept, files)
  }</section>`
}

function unsplitHtml(kept: KeptPlan | undefined, files: string): Html {
  const isWriting = kept?.state === 'working'
  const hasFailed = kept?.state === 'error'
  const label = isWriting ? 'Splitting…' : hasFailed ? 'Retry' : 'Split into walkthroughs'
  return html`<h2 class="wtitle">This change is too big for one walkthrough</h2><p class="wlead">It touches ${files}. Quillo can split it by theme into shorter walkthroughs you can take one at a time.</p>${
    isWriting && writingHtml('Reading the change and finding its themes…')
  }${hasFailed && html`<p class="wnote" role="alert">${kept.error || "Couldn't split the change"}</p>`}<div class="wgo"><button id="tourSplit" class="btn primary" disabled="${isWriting && ''}">${label}</button><span class="wby">about one Explain call</span></div>`
}

function partsHtml({ parts, smallEdits, model, at }: NonNullable<KeptPlan['plan']>, files: string): Html {
  const done = parts.filter(partDone).length
  const next = parts.findIndex((part) => !partDone(part))
  return html`<h2 class="wtitle">${parts.length} walkthroughs, one idea each</h2><p class="wlead">This change touches ${files}, too many to follow in one go.</p><div class="wgo">${
    next >= 0 &&
    html`<button class="btn primary" data-part="${next}"><span class="cut">${done > 0 ? 'Continue' : 'Start'}: ${parts[next]!.title}</span></button>`
  }${done > 0 && html`<span class="wby">${done} of ${parts.length} done</span>`}</div><div class="wparts">${parts.map(
    (part, place) => partHtml(part, place, { isNext: place === next, before: parts[place - 1] }),
  )}</div>${
    smallEdits.length > 0 &&
    html`<p class="wnote">${plural(smallEdits.length, 'small edit')} left out: imports, formatting and comments.</p>`
  }<p class="wnote">Split by ${shortModel(model)} · ${agoShort(at) || 'just now'} · <button id="tourResplit" class="link">Split again</button></p>`
}

function partHtml(part: WalkPart, place: number, about: { isNext: boolean; before?: WalkPart }): Html {
  const { title, goal, files } = part
  const isDone = partDone(part)
  const folder = partFolder(part)
  // Neighboring parts with the same goal are distinguished by their folders.
  const second = about.before?.goal === goal ? folder && `In ${folder}` : goal
  return html`<button class="wpart${isDone && ' done'}${about.isNext && ' next'}" data-part="${place}"><span class="wno">${isDone ? '✓' : place + 1}</span><span><b>${title}</b>${
    second && html`<span class="goal">${second}</span>`
  }<small>${metaText(files, isDone)}${partRiskCounts(place)}</small></span></button>`
}

function metaText(files: readonly string[], isDone: boolean): string {
  if (isDone) return 'Done'
  const viewed = files.filter((path) => viewedState(path) === 'viewed').length
  return viewed > 0
    ? `${viewed} of ${plural(files.length, 'file')} viewed`
    : `${plural(files.length, 'file')} · ~${areaMinutes(changedAreas(pageState.analysis!, files))} min`
}
