import { perChange } from '../../core/state/per-change.ts'
import { on } from '../../kit/events.ts'
import { fragment } from '../../kit/markup/draw.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { noteLearnt } from './learnt.ts'

/** Addresses of pictures elsewhere that the person has loaded. */
const wanted = perChange(() => ({ pictures: new Set<string>() }))

/**
 * A picture on some server. To ask for it is to tell that server whatever its address says, which an agent may have been
 * talked into: so it is the person who has it loaded.
 */
export function remoteHtml(address: string, label: string): Html {
  if (wanted.pictures.has(address)) {
    return html`<img src="${address}" alt="${label}" loading="lazy" referrerpolicy="no-referrer">`
  }
  return html`<button type="button" class="mdimgph" data-remote="${address}" data-label="${label}" data-tip="Load the picture from there">${address}</button>`
}

/** Has such pictures load at a click. */
export function startRemote(): void {
  on('click', '[data-remote]', (button) => {
    const { remote = '', label = '' } = button.dataset
    wanted.pictures.add(remote)
    noteLearnt()
    button.replaceWith(fragment(remoteHtml(remote, label)))
  })
}
