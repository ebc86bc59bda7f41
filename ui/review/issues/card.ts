import { exportedPage } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { severityDot } from '../../kit/pieces/icons.ts'
import { capitalize, fileName, grouped } from '../../kit/pieces/text.ts'
import { lineMarkdown } from '../embeds/agent-text.ts'
import { issuesState } from '../model/state.ts'
import { currentFixAction } from '../talk/sending/send-action.ts'
import type { Issue } from './issue.ts'
import { cardKey } from './open-cards.ts'
import { issueTitle, repoUsuallyText } from './words.ts'

/** `count` is the number of places that the row stands for. */
export function issueRowHtml(issue: Issue, count = issue.locations.length): Html {
  const title = issueTitle(issue)
  return html`<button class="irow hrow" data-issue="${issue.key}" title="${title}">${severityDot(issue.sev)}<span class="text cut">${title}</span><span class="end">${count > 1 && `${grouped(count)}× `}›</span></button>`
}

/** Renders an issue below its line, as a bar that opens into a card. Line 0 is above all lines. */
export function issueCardHtml(issue: Issue, file: string, line: number): Html {
  const key = cardKey(issue.key, file, line)
  const open = issuesState.openIssueCards.has(key)
  const bar = html`<button class="ibar" data-bar="${key}" aria-expanded="${String(open)}">${severityDot(issue.sev)}<span class="cut">${issueTitle(issue)}</span><span class="end"><span class="chev">›</span></span></button>`
  if (!open) return bar
  const usually = repoUsuallyText(issue)
  return html`<div class="icard" data-card="${key}">${bar}${ruleHtml(issue)}${usually && html`<p>${capitalize(usually)}</p>`}${alsoHtml(issue, file, line)}<div class="acts">${fixButtonHtml(issue.key)}<button class="link" data-dismiss="${issue.key}">Dismiss</button></div></div>`
}

function ruleHtml({ rules: [rule] }: Issue): Html | undefined {
  if (!rule) return undefined
  const { file, line, text } = rule
  const place = `${fileName(file)}:${line}`
  return html`<p><button class="link" data-rule="${file}|${line}" title="${file}">${place}</button></p><blockquote class="clamp">${lineMarkdown(text)}</blockquote>`
}

function alsoHtml({ key, locations }: Issue, file: string, line: number): Html | false {
  const here = locations.filter((place) => place.file === file)
  const others = new Set(here.map((place) => place.line).filter((other) => other !== line))
  const elsewhere = locations.length - here.length
  return (
    others.size + elsewhere > 0 &&
    html`<p class="also">Also at ${[...others].map((other) => html`<button class="link" data-goto="${other}">:${other}</button> `)}${
      elsewhere > 0 &&
      html`<button class="link" data-issue="${key}">+${grouped(elsewhere)} in other file${elsewhere > 1 && 's'}</button>`
    }</p>`
  )
}

export function fixButtonHtml(key: string): Html {
  const { label, mode } = currentFixAction()
  const connects = mode === 'copy' && !exportedPage
  return html`<button class="btn" data-fix="${key}">${label}</button>${connects && html`<button class="link" data-connect>Connect an agent</button>`}`
}
