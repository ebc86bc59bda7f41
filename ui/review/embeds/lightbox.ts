import { engineUrl } from '../../../common/engine-api.ts'
import type { Image } from '../../../common/records/comments.ts'
import { assetUrl } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { closeLayer, isOpen, type Layer, openLayer } from '../../core/layers/layers.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byIdOrNew } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { clock, fileName } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { isVideo, mediaHtml, playerHtml } from './media.ts'
import { labelOf, type Shot, shownBy } from './shot.ts'

/** The pictures of the lightbox and the index of the current one, which has its natural size if `full` is set. */
let lightbox = { set: [] as readonly Shot[], i: 0, full: false }

const layer: Layer = {
  el: () => document.getElementById('lightbox'),
  modal: true,
  draw: renderLightbox,
  keys,
}

const current = () => lightbox.set[lightbox.i]!

export function openLightbox(set: readonly Shot[], index: number): void {
  if (set.length === 0) return
  lightbox = { set, i: Math.max(0, Math.min(index, set.length - 1)), full: false }
  openLayer(layer)
  document.getElementById('lightbox')!.focus()
}

function show(index: number): void {
  const { set } = lightbox
  lightbox = { set, i: (index + set.length) % set.length, full: false }
  renderLightbox()
}

function renderLightbox(): void {
  const known = document.getElementById('lightbox')
  if (!isOpen(layer)) {
    known?.remove()
    return
  }
  const el = byIdOrNew('lightbox', { role: 'dialog', ariaModal: 'true', ariaLabel: 'Pictures', tabIndex: -1 })
  draw(el, lightboxHtml())
  el.querySelector('.strip .on')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

function lightboxHtml(): Html {
  const { set, i, full } = lightbox
  const shot = current()
  const { img, c, t } = shot
  const { file, line } = c.target
  const place = file && ` · on ${fileName(file)}${line ? `:${line}` : ''}`
  const strip = set.map(
    ({ img }, at) =>
      html`<button type="button" class="${at === i && 'on'}" data-lbi="${at}" aria-label="${labelOf(img)}" aria-current="${at === i && 'true'}">${mediaHtml(img, '')}</button>`,
  )
  return html`<div class="lbbar"><span class="lbn">${i + 1} / ${set.length}</span><b class="cut">${labelOf(img)}</b><button type="button" id="lbSrc" class="cut" data-open-thread="${c.id}">${shownBy(shot)} · ${clock(t.at)}${place}</button><span class="acts">${
    !isVideo(img) && html`<button type="button" id="lbCopy" class="btn">Copy</button>`
  }<button type="button" id="lbOpen" class="btn">Open in Preview</button><button type="button" id="lbClose" class="ibtn" aria-label="Close" data-tip="Close" data-key="Esc">${icons.close}</button></span></div>
    <div id="lbStage" class="${full && 'full'}">${isVideo(img) ? playerHtml(img, labelOf(img), { autoplay: true }) : mediaHtml(img, labelOf(img))}</div>
    ${set.length > 1 && html`<div class="strip">${strip}</div>`}`
}

function toggleFull(): void {
  lightbox.full = !lightbox.full
  renderLightbox()
}

function togglePlaying(): void {
  const video = document.querySelector<HTMLVideoElement>('#lbStage video')
  if (video?.paused) void video.play()
  else video?.pause()
}

/** Opens the picture in the system's viewer. */
async function openOutside(): Promise<void> {
  const { hash, ext } = current().img
  const { error } = await postJson(engineUrl('POST /api/assets/open'), { name: `${hash}.${ext}` })
  if (error) toast(error)
}

/** Returns the action of a key, or undefined if the lightbox doesn't use it. */
function actionFor({ key, metaKey, ctrlKey, altKey }: KeyboardEvent): (() => void) | undefined {
  const { img } = current()
  if (altKey) return undefined
  if (metaKey || ctrlKey) {
    if (key === 'c' && !isVideo(img)) return () => void copyImage(img)
    return key === 'o' ? () => void openOutside() : undefined
  }
  if (key === 'ArrowRight') return () => show(lightbox.i + 1)
  if (key === 'ArrowLeft') return () => show(lightbox.i - 1)
  if (key === ' ') return isVideo(img) ? togglePlaying : toggleFull
  return key === 'z' ? toggleFull : undefined
}

function keys(event: KeyboardEvent): boolean {
  const run = actionFor(event)
  if (!run) return false
  event.preventDefault()
  event.stopImmediatePropagation()
  run()
  return true
}

/** Copies a picture as a PNG, whatever its format. */
async function copyImage(image: Image): Promise<void> {
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': pngOf(image) })])
    toast('Image copied')
  } catch {
    toast("Couldn't copy the image")
  }
}

async function pngOf(image: Image): Promise<Blob> {
  const answer = await fetch(assetUrl(image))
  if (!answer.ok) throw new Error('The picture is gone')
  const bytes = await answer.blob()
  if (image.ext === 'png') return bytes
  const picture = await createImageBitmap(bytes)
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  canvas.getContext('2d')!.drawImage(picture, 0, 0)
  return canvas.convertToBlob({ type: 'image/png' })
}

export function startLightbox(): void {
  const close = () => closeLayer(layer)
  on('click', '#lbClose', close)
  on('click', '#lbCopy', () => void copyImage(current().img))
  on('click', '#lbOpen', () => void openOutside())
  on('click', '#lbSrc', () => {
    close()
    // Let another handler open the comment.
    return 'pass'
  })
  on('click', '#lightbox [data-lbi]', ({ dataset }) => show(Number(dataset.lbi)))
  on('click', '#lbStage', (stage, { target }) => {
    if (target === stage) close()
  })
  on('dblclick', '#lbStage', (_, { target }) => {
    if (!(target instanceof HTMLVideoElement)) toggleFull()
  })
}
