import type { Risk } from '../../../common/records/risks.ts'
import type { WalkStep } from '../../../common/records/walkthrough.ts'
import { shortPath } from '../../core/change-words.ts'
import { isOpenRisk, stepCoversRisk, tourRisks } from '../../core/risk-model.ts'
import { tourState, walkKey, walkSteps } from '../../core/walk-model.ts'
import { type Html, html } from '../../kit/html.ts'
import { plainText } from '../../text/inline.ts'
import { walkState } from './state.ts'

const TIP_LENGTH = 60

interface RouteLook {
  /** Its dots lead to their steps. */
  live?: boolean
  big?: boolean
}

interface Dot {
  no: number
  file: string
  classes: string
  tip: string
}

/** The steps of the current walkthrough as a line of dots, up to where the reader is; nothing without steps. */
export function renderStepDots(step = stepNow(), { live = false, big = false }: RouteLook = {}): Html {
  const steps = walkSteps()
  if (steps.length === 0) return html``
  const risks = tourRisks().filter(isOpenRisk)
  const dots = steps.map((each, at) => dotOf(each, at + 1, step, risks))
  const groups = dotGroups(dots).map((group) => html`<span>${group.map((dot) => dotHtml(dot, live))}</span>`)
  return html`<div class="wroute${big && ' big'}"><i class="fill"></i>${groups}</div>`
}

/** Without an open walkthrough it is that of the whole change. */
function stepNow(): number {
  return tourState.tour?.step ?? walkState.stepPerWalk.get(walkKey()) ?? 0
}

/** Steps in the same file that follow each other stand together. */
export function dotGroups<Dot extends { file: string }>(dots: readonly Dot[]): Dot[][] {
  const groups: Dot[][] = []
  for (const dot of dots) {
    const last = groups.at(-1)
    if (last?.at(-1)?.file === dot.file) last.push(dot)
    else groups.push([dot])
  }
  return groups
}

function dotOf(step: WalkStep, no: number, shown: number, risks: readonly Risk[]): Dot {
  const own = risks.filter((risk) => stepCoversRisk(step, risk))
  const risk = own.some(({ tier }) => tier === 'must') ? 'must' : own.length > 0 && 'check'
  const classes = [no < shown && 'done', no === shown && 'on', step.user && 'user', risk]
  const text = plainText(step.text) || 'Also changed in this file'
  const words = text.length > TIP_LENGTH ? `${text.slice(0, TIP_LENGTH)}…` : text
  const warning = risk ? { must: ' · before you merge', check: ' · worth checking' }[risk] : ''
  return {
    no,
    file: step.file,
    classes: classes.filter(Boolean).join(' '),
    tip: `${shortPath(step.file)} · ${words}${warning}`,
  }
}

function dotHtml({ no, classes, tip }: Dot, live: boolean): Html {
  return live
    ? html`<button class="${classes}" data-walk-step="${no}" aria-label="Step ${no}" data-tip="${tip}"></button>`
    : html`<i class="${classes}"></i>`
}

/** What a route that is too long gives up, one after the other. */
const TIGHTER = ['tight', 'sq1', 'sq2', 'sq3']

const dotsOf = (route: Element) => [...route.querySelectorAll<HTMLElement>('span > *')].filter((dot) => dot.offsetWidth)

function fitWalkRoute(route: HTMLElement): void {
  route.classList.remove(...TIGHTER)
  for (const name of TIGHTER) {
    const last = dotsOf(route).at(-1)
    if (!last || last.getBoundingClientRect().right <= route.getBoundingClientRect().right) return
    route.classList.add(name)
  }
}

const BEHIND_LAST = 8
const BEFORE_CENTRE = 4

/** How far the line is filled: up to the shown step, or to the end when all are done. */
function fillWidth(route: HTMLElement): number {
  const dots = dotsOf(route)
  const { left } = route.getBoundingClientRect()
  const isDone = (dot: Element) => dot.classList.contains('done')
  const box = (dot: Element | undefined) => dot?.getBoundingClientRect() ?? { left, right: left, width: 0 }
  if (dots.length > 0 && dots.every(isDone)) return Math.max(0, box(dots.at(-1)).right - left - BEHIND_LAST)
  const at = box(dots.find((dot) => dot.classList.contains('on')) ?? dots.findLast(isDone))
  return Math.max(0, at.left + at.width / 2 - left - BEFORE_CENTRE)
}

/** The line in the step header as it was filled last: for the next step it grows from there. */
let lastFill = { place: '', width: 0 }

const FILL_MS = 360

/** Fits the routes of steps that were drawn in an element to its width, and fills their lines. */
export function fitRoutes(el: Element): void {
  // Not in a diff: a search through a large one takes long.
  const parts = [...el.children].filter((part) => !part.matches('.diff'))
  for (const route of parts.flatMap((part) => [...part.querySelectorAll<HTMLElement>('.wroute')])) {
    fitWalkRoute(route)
    const width = fillWidth(route)
    const fill = route.querySelector<HTMLElement>('.fill')!
    fill.style.width = `${width}px`
    if (!route.closest('.walkhead')) continue
    const place = `${walkKey()} ${tourState.tour?.step}`
    if (lastFill.place !== place && !matchMedia('(prefers-reduced-motion: reduce)').matches) {
      fill.animate([{ width: `${lastFill.width}px` }, {}], { duration: FILL_MS, easing: 'ease-out' })
    }
    lastFill = { place, width }
  }
}
