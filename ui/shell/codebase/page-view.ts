import type { Atlas } from '../../../common/records/atlas.ts'
import type { SuggestedProfile } from '../../../common/records/profile.ts'
import { exportedPage } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { plural } from '../../kit/pieces/text.ts'
import { currentQuery } from './cards/card.ts'
import { conventionsCard } from './cards/conventions-card.ts'
import { apiCard, effectsCard } from './cards/effects-cards.ts'
import { rulesCard } from './cards/rules-card.ts'
import { stackCard } from './cards/stack-card.ts'
import { overview } from './cards/state.ts'
import { tablesCard } from './cards/tables-card.ts'

export function overviewHtml(atlas: Atlas): Html {
  const query = currentQuery()
  const cards = [stackCard, rulesCard, conventionsCard, tablesCard, apiCard, effectsCard].map((card) =>
    card(atlas, query),
  )
  const { suggestedProfile, profileSource } = atlas
  const suggestion = !query && !exportedPage && !profileSource && suggestedProfile
  return html`${overview.finding && findHtml()}<div class="cbcards">${suggestion && suggestionHtml(suggestion)}${cards}</div>${
    cards.every((card) => !card.text) &&
    html`<p class="hint">Nothing in this codebase matches “${overview.codebaseQuery.trim()}”.</p>`
  }${footerHtml(atlas)}`
}

function findHtml(): Html {
  return html`<div id="cbfind"><input id="cbfindInput" class="field" value="${overview.codebaseQuery}" placeholder="Find in the codebase overview" aria-label="Find" autocomplete="off" spellcheck="false"><button id="cbfindClose" class="ibtn" aria-label="Close find">${icons.close}</button></div>`
}

function suggestionHtml({ reasons, profile }: SuggestedProfile): Html {
  const { profileShown, adopting } = overview
  return html`<section class="cbcard wide suggestion" data-cb="" tabindex="-1" aria-label="Suggested profile">
    <div class="cbhead"><h2>Make Quillo fit this codebase</h2></div>
    <p>Its code follows patterns the built-in rules miss; a profile maps them.</p>
    <ul>${reasons.slice(0, 2).map((reason) => html`<li>${reason}</li>`)}</ul>
    <div class="acts"><button id="adoptProfile" class="btn primary" disabled="${adopting && ''}">Use this profile</button><button id="showProfile" class="btn" aria-expanded="${String(profileShown)}">Show it</button></div>
    ${profileShown && html`<div class="profile"><button id="copyProfile" class="btn">Copy</button><pre>${profileText(profile)}</pre></div>`}
  </section>`
}

export function profileText(profile: SuggestedProfile['profile']): string {
  return JSON.stringify(profile, null, 2)
}

function footerHtml({ files, ms, scannedAt }: Atlas): Html {
  const time = new Date(scannedAt).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })
  const text = `Scanned ${plural(files.total, 'file')} in ${(ms / 1000).toFixed(1)}s · ${time}`
  return html`<p class="cbfoot">${text}${!exportedPage && html` · <button id="rescan" class="link">Rescan</button>`}</p>`
}
