import { perChange } from '../../core/state/per-change.ts'
import { on } from '../../kit/events.ts'
import { fragment } from '../../kit/markup/draw.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { noteEmbedsChanged } from './embeds-version.ts'

/** Addresses of external pictures that the user has loaded. */
const wanted = perChange(() => ({ pictures: new Set<string>() }))

/**
 * An external picture, which is loaded only when the user clicks it. A prompt injection could make an agent put secrets
 * into its address, and loading the picture would send them.
 */
export function remoteHtml(address: string, label: string): Html {
  if (wanted.pictures.has(address)) {
    return html`<img src="${address}" alt="${label}" loading="lazy" referrerpolicy="no-referrer">`
  }
  return html`<button type="button" class="mdimgph" data-remote="${address}" data-label="${label}" data-tip="Load the picture from there">${address}</button>`
}

export function startRemote(): void {
  on('click', '[data-remote]', (button) => {
    const { remote = '', label = '' } = button.dataset
    wanted.pictures.add(remote)
    noteEmbedsChanged()
    button.replaceWith(fragment(remoteHtml(remote, label)))
  })
}
