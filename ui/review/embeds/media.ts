import type { Image } from '../../../common/records/comments.ts'
import { assetUrl } from '../../core/engine/page-api.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { fragment } from '../../kit/markup/draw.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { noteEmbedsChanged } from './embeds-version.ts'

const VIDEOS: readonly Image['ext'][] = ['mp4', 'webm', 'mov', 'm4v']

export function isVideo({ ext }: Pick<Image, 'ext'>): boolean {
  return VIDEOS.includes(ext)
}

/** Aspect ratios of the videos loaded so far, by hash. */
const videoAspect = new Map<string, number>()

/** Hashes of pictures that failed to load. They are tried again after each analysis. */
const gone = perAnalysis(() => new Set<string>())

const isGone = ({ hash }: Image) => pageState.analysis !== null && gone(pageState.analysis).has(hash)

/**
 * Returns a style that reserves the space of a picture, so that nothing moves when it is loaded. `mostHigh` is its
 * maximum height in pixels.
 */
export function roomFor({ w, h }: Image, mostHigh: number): string | undefined {
  if (!w || !h) return undefined
  const aspect = w / h
  return `aspect-ratio:${aspect.toFixed(4)};width:${Math.round(Math.min(w, mostHigh * aspect))}px`
}

/** The same for a video, whose size is only known once it was loaded. */
function shapeOf({ hash }: Image): string | undefined {
  const aspect = videoAspect.get(hash)
  return aspect ? `aspect-ratio:${aspect.toFixed(4)}` : undefined
}

/** A picture, or the first frame of a video. */
export function mediaHtml(image: Image, label: string): Html {
  const { hash } = image
  if (isGone(image)) return GONE
  if (!isVideo(image)) {
    return html`<img src="${assetUrl(image)}" alt="${label}" loading="lazy" data-hash="${hash}">`
  }
  return html`<video src="${assetUrl(image)}#t=0.1" aria-label="${label}" muted playsinline preload="metadata" data-hash="${hash}"></video><i class="playmark" aria-hidden="true">▶</i>`
}

export function playerHtml(image: Image, label: string, { autoplay = false } = {}): Html {
  const { hash } = image
  if (isGone(image)) return GONE
  return html`<video src="${assetUrl(image)}" aria-label="${label}" controls playsinline preload="metadata" autoplay="${autoplay && ''}" style="${shapeOf(image)}" data-hash="${hash}"></video>`
}

const GONE = html`<span class="nopic">Image unavailable</span>`

/** Records which pictures fail to load, and the shape of videos. */
export function startMedia(): void {
  on('error', 'img[data-hash], video[data-hash]', (el) => {
    if (!pageState.analysis) return
    gone(pageState.analysis).add(el.dataset.hash!)
    noteEmbedsChanged()
    el.replaceWith(fragment(GONE))
  })
  // This event doesn't bubble.
  document.addEventListener(
    'loadedmetadata',
    ({ target }) => {
      if (!(target instanceof HTMLVideoElement && target.dataset.hash && target.videoHeight)) return
      videoAspect.set(target.dataset.hash, target.videoWidth / target.videoHeight)
      noteEmbedsChanged()
    },
    true,
  )
}
