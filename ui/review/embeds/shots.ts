import type { Comment, CommentTurn, Image } from '../../../common/records/comments.ts'
import { commentById, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { clock } from '../../kit/pieces/text.ts'
import { plainText } from '../../text/inline.ts'
import { imagesIn } from '../../text/markdown.ts'
import { openLightbox } from './lightbox.ts'
import { isVideo, mediaHtml, playerHtml, roomFor } from './media.ts'
import { labelOf, type Shot, shownBy } from './shot.ts'

/** Thumbnails below a reply. One more tile counts the rest. */
const MOST_THUMBS = 4
const MOST_QUOTED = 40

/** Returns the comment's own text and pictures in the form of a reply. */
export function ownMessageImages({ text, createdAt, images = [] }: Comment): CommentTurn {
  return { by: 'you', text, at: createdAt, kind: 'message', images }
}

function shotsOf(c: Comment, t: CommentTurn): Shot[] {
  return (t.images ?? []).map((img) => ({ img, c, t }))
}

/** Returns all pictures and videos of the open change, the latest first. */
export function allShots(): Shot[] {
  const shots = pageState.comments.flatMap((c) =>
    [ownMessageImages(c), ...(c.turns ?? [])].flatMap((turn) => shotsOf(c, turn)),
  )
  return shots.sort((a, b) => Date.parse(b.t.at) - Date.parse(a.t.at))
}

/** Renders the pictures and videos of a reply below its text, except for those that the text contains. */
export function turnShotsHtml(comment: Comment, turn: CommentTurn): Html {
  const { images = [] } = turn
  if (images.length === 0) return html``
  const inText = imagesIn(turn.text, images)
  const shots = images.map((img, n) => ({ img, n })).filter(({ img }) => !inText.has(img))
  if (shots.length === 0) return html``
  const key = `${comment.id}|${turn.at}`
  const pictures = shots.filter(({ img }) => !isVideo(img))
  const more = pictures[MOST_THUMBS]
  const thumbs = pictures.slice(0, MOST_THUMBS).map(({ img, n }) => thumbHtml(img, key, n, pictures.length === 1))
  const rest = html`<button type="button" class="shot rest" data-shot="${key}" data-n="${more?.n}" aria-label="${pictures.length - MOST_THUMBS} more pictures">+${pictures.length - MOST_THUMBS}</button>`
  return html`<div class="shots">${shots.filter(({ img }) => isVideo(img)).map(({ img, n }) => videoHtml(img, key, n))}${
    thumbs.length > 0 && html`<div class="thumbs">${thumbs}${more && rest}</div>`
  }</div>`
}

function videoHtml(image: Image, key: string, n: number): Html {
  const label = labelOf(image)
  return html`<figure class="shotvid">${playerHtml(image, label)}<figcaption><span class="cut">${label}</span><button type="button" class="link" data-shot="${key}" data-n="${n}">Expand</button></figcaption></figure>`
}

function thumbHtml(image: Image, key: string, n: number, isAlone: boolean): Html {
  const label = labelOf(image)
  return html`<button type="button" class="shot${isAlone && ' one'}" data-shot="${key}" data-n="${n}" title="${label}"><span class="shotpic" style="${isAlone && roomFor(image, 320)}">${mediaHtml(image, label)}</span>${image.caption && html`<small class="cut">${image.caption}</small>`}</button>`
}

export function shotGridHtml(): Html {
  const cells = allShots().map((shot, at) => {
    const { img, c, t } = shot
    const said = [...plainText(t.text || c.text)].slice(0, MOST_QUOTED).join('')
    return html`<div class="gcell"><button type="button" class="shot" data-gshot="${at}" title="${labelOf(img)}"><span class="shotpic">${mediaHtml(img, labelOf(img))}</span></button><button type="button" class="gfrom cut" data-gfrom="${c.id}">${shownBy(shot)} · ${clock(t.at)} · from “${said}”</button></div>`
  })
  return html`<div class="shotgrid">${cells}</div>`
}

/** Renders a picture within the text that mentions it. */
export function figureHtml(image: Image, label: string): Html {
  return html`<button type="button" class="shotpic" data-figure="${image.hash}" title="${label}" style="${roomFor(image, 360)}">${mediaHtml(image, label)}</button>`
}

function openFigure({ dataset }: HTMLElement): void {
  const shot = allShots().find(({ img }) => img.hash === dataset.figure)
  if (!shot) return
  const set = shotsOf(shot.c, shot.t)
  openLightbox(
    set,
    set.findIndex(({ img }) => img.hash === dataset.figure),
  )
}

function openShot({ dataset }: HTMLElement): void {
  const [id, at] = dataset.shot!.split('|')
  const comment = commentById(id)
  if (!comment) return
  const turn = comment.turns?.find((each) => each.at === at) ?? ownMessageImages(comment)
  openLightbox(shotsOf(comment, turn), Number(dataset.n))
}

export function startShots(): void {
  on('click', '[data-shot]', openShot)
  on('click', '[data-figure]', openFigure)
  on('click', '[data-gshot]', ({ dataset }) => openLightbox(allShots(), Number(dataset.gshot)))
}
