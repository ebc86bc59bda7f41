import type { Analysis } from '../../../common/records/analysis.ts'
import type { Image } from '../../../common/records/comments.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { inlineHtml, lineHtml } from '../../text/inline.ts'
import { type Embeds, markdownHtml } from '../../text/markdown.ts'
import { isCodeOpen } from './code-blocks.ts'
import { embedsVersion } from './embeds-version.ts'
import { knownRefPath, placeRef } from './ref-chips.ts'
import { remoteHtml } from './remote.ts'
import { figureHtml } from './shots.ts'

interface Kept {
  view: Html
  images: string
  change: string | null
  /**
   * Set if the markup depends on more than the text. It is then valid until the analysis or `embedsVersion()` changes.
   */
  known?: { analysis: Analysis | null; version: number }
}

const MOST_KEPT = 5000

/** Rendered texts, by their source. */
const kept = new Map<string, Kept>()

/**
 * Renders a message of an agent, with chips for references to code. `images` are its attachments, which the text can
 * show by name.
 */
export function renderMarkdown(text: string, images: readonly Image[] = []): Html {
  const names = images.map(({ hash, name, caption }) => `${hash}/${name}/${caption}`).join('\n')
  const last = kept.get(text)
  if (last?.images === names && stillHolds(last)) return last.view
  const { openId: changeId, analysis } = pageState
  let isAsked = false
  let isSettled = true
  const embeds: Embeds = {
    place(ref, words) {
      const path = knownRefPath(ref.path)
      isAsked ||= path === undefined
      isSettled &&= typeof path === 'string'
      return placeRef(ref, words)
    },
    media(image, label) {
      isSettled = false
      return figureHtml(image, label)
    },
    remote(address, label) {
      isSettled = false
      return remoteHtml(address, label)
    },
    isOpen(code) {
      isSettled = false
      return isCodeOpen(code)
    },
  }
  const view = html`<div class="md">${markdownHtml(text, embeds, images)}</div>`
  kept.delete(text)
  // Don't cache a text with unresolved references, because only rendering it requests them.
  if (!isAsked)
    kept.set(text, {
      view,
      images: names,
      change: changeId,
      known: isSettled ? undefined : { analysis, version: embedsVersion() },
    })
  if (kept.size > MOST_KEPT) kept.delete(kept.keys().next().value!)
  return view
}

function stillHolds({ change, known }: Kept): boolean {
  return (
    change === pageState.openId &&
    (!known || (known.analysis === pageState.analysis && known.version === embedsVersion()))
  )
}

/** Renders a single line with its links, code and references. */
export function inlineMarkdown(text: string): Html {
  return inlineHtml(text, placeRef)
}

/** The same without list and heading marks and without bold text. */
export function lineMarkdown(text: string): Html {
  return lineHtml(text, placeRef)
}
