import type { Explanation } from '../../../common/records/explanations.ts'
import { shortPath } from '../../core/change/change-words.ts'
import { currentChange } from '../../core/change/changes.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { DOT_SEP } from '../../kit/pieces/sections.ts'
import { plural } from '../../kit/pieces/text.ts'
import { inlineMarkdown } from '../../review/embeds/agent-text.ts'
import { shortModel, sourceLink } from '../story/sources.ts'
import { agoShort, ringIcon } from '../story/status.ts'
import { checksHtml, lineButton } from './checks.ts'
import { explanationOf } from './explanations.ts'

/** Renders the explanation of a file, or of the whole change (null). */
export function sheetHtml(file: string | null): Html {
  const known = explanationOf(file)
  const explanation = isOff(file) ? undefined : known?.explanation
  const name = file === null ? html`this change` : html`<code title="${file}">${shortPath(file)}</code>`
  return html`<header><h2>Why · ${name}</h2>${explanation && writtenHtml(explanation)}<button id="explainClose" class="ibtn" aria-label="Close" data-tip="Close" data-key="Esc">${icons.close}</button></header><div id="explainBody" data-explains="${file ?? '*'}">${bodyHtml(file, name)}</div><button id="explainBelow" hidden></button>`
}

/** Whether AI texts are turned off or unavailable. */
function isOff(file: string | null): boolean {
  return aidsState.aiDisabled || explanationOf(file)?.state === 'off'
}

function writtenHtml({ model, at, stale }: Explanation): Html {
  const again = stale
    ? html`${ringIcon('Written for an earlier version of this diff')} earlier version · <button class="link" data-explain="force">Regenerate</button>`
    : html`<button class="ibtn" data-explain="force" aria-label="Regenerate" data-tip="Write it again (one AI call)">${icons.refresh}</button>`
  return html`<span class="n">AI · ${shortModel(model)} · ${agoShort(at) || 'just now'}</span><span class="n">${again}</span>`
}

function bodyHtml(file: string | null, name: Html): Html {
  if (isOff(file)) {
    const { aiDisabled } = aidsState
    return html`<p>${aiDisabled ? 'Quillo AI is off' : 'Explain needs AI summaries'} · <button id="explainAi" class="link">Turn on</button></p>`
  }
  const { state, explanation, error } = explanationOf(file) ?? {}
  const isWriting = state === 'loading'
  if (isWriting && !explanation) {
    return html`<p>${ringIcon('The AI is writing', true)} Explaining… usually about 5s</p><div class="skel"><i class="bar"></i><i class="bar"></i><i class="bar short"></i></div>`
  }
  if (state === 'error') {
    return html`<p>Couldn't explain: ${error || 'unknown error'} · <button class="link" data-explain="go">Retry</button></p>`
  }
  if (!explanation) return html`<button class="btn" data-explain="go">Explain ${name} ${keysHtml('↵')}</button>`
  return html`${isWriting && html`<p>${ringIcon('The AI is writing', true)} Explaining…</p>`}<div class="xtext${(isWriting || explanation.stale) && ' old'}">${sectionsHtml(file, explanation)}</div>`
}

function sectionsHtml(file: string | null, explanation: Explanation): Html {
  const { points, connects, check, sources, leftOut } = explanation
  const change = currentChange()!
  return html`${
    points.length > 0 &&
    html`<h3>${file === null ? 'What it does' : 'What changed'}</h3><ul>${points.map(({ text, line }) => html`<li>${inlineMarkdown(text)} ${lineButton(file, line)}</li>`)}</ul>`
  }${
    connects.length > 0 &&
    html`<h3>${file === null ? 'How the pieces fit' : 'How it connects'}</h3><ul>${connects.map(connectionHtml)}</ul>`
  }${checksHtml(file, check)}${
    sources.length > 0 &&
    html`<h3>Sources</h3><p>${sources.map((source, at) => html`${at > 0 && html` ${DOT_SEP} `}${sourceLink(source, change)}`)}</p>`
  }${
    leftOut > 0 &&
    html`<p class="n">${plural(leftOut, 'point')} left out: couldn't check ${leftOut === 1 ? 'it' : 'them'} against the code.</p>`
  }`
}

function connectionHtml({ text, files }: Explanation['connects'][number], at: number): Html {
  return html`<li>${inlineMarkdown(text)} ${files.map((path) => {
    const name = shortPath(path)
    return html`<button class="chip" data-xfile="${at}|${path}" title="${path}">${icons.file}<span class="cut" data-full="${name}">${name}</span></button> `
  })}</li>`
}
