import { groupBy } from '../../../common/group-by.ts'
import { marks, pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { panelSectionHtml } from '../../kit/pieces/sections.ts'
import { grouped } from '../../kit/pieces/text.ts'
import { lineMarkdown } from '../embeds/agent-text.ts'
import { fixButtonHtml } from './card.ts'
import type { Issue } from './issue.ts'
import { otherBaseline } from './words.ts'

const LONG_RULE = 180

export function issueViewHtml(issue: Issue): Html {
  const usual = usually(issue)
  return html`${panelSectionHtml('Rule', ruleHtml(issue))}${panelSectionHtml('Places', placesHtml(issue))}${
    usual && panelSectionHtml('Repo usually', html`<p>${usual}</p>`)
  }<div class="iacts">${fixButtonHtml(issue.key)}${dismissHtml(issue.key)}</div>`
}

function ruleHtml({ rules, note }: Issue): Html {
  const [rule] = rules
  if (!rule) return html`<p>${note}</p>`
  const long = rule.text.length > LONG_RULE
  return html`<p class="ruleplace">${rule.file}:${rule.line}</p><p id="ruleText" class="${long && 'clamp'}">${lineMarkdown(rule.text)}</p>${
    long && html`<button class="link" data-unclamp="ruleText">Show all</button>`
  }`
}

function placesHtml({ locations }: Issue): Html {
  return html`${[...groupBy(locations, (place) => place.file)].map(([file, places]) => {
    const cut = file.lastIndexOf('/') + 1
    return html`<h4><span class="name">${file.slice(cut)}</span> ${file.slice(0, Math.max(cut - 1, 0))}</h4>${places.map(
      ({ line, code }) =>
        html`<button class="iloc" data-file-line="${file}|${line}"><span class="no">${line}</span><code class="cut">${code}</code></button>`,
    )}`
  })}`
}

/** For example "fetch ×1,204, axios ×3". */
function usually(issue: Issue): string {
  return otherBaseline(issue)
    .slice(0, 2)
    .map(({ label, count }) => `${label} ×${grouped(count)}`)
    .join(', ')
}

function dismissHtml(key: string): Html {
  const dismissed = marks.dismissed[pageState.openId ?? '']?.includes(key)
  return dismissed
    ? html`<button class="link" data-restore="${key}">Restore</button>`
    : html`<button class="link" data-dismiss="${key}">Dismiss</button>`
}
