import { oncePer } from '../../../../common/once.ts'
import type { Risk } from '../../../../common/records/risks.ts'
import type { WalkStep } from '../../../../common/records/walkthrough.ts'
import { shortPath } from '../../../core/change/change-words.ts'
import { isOpenRisk, riskSteps, tourRisks } from '../../../core/risk-model.ts'
import { tourState, walkKey, walkSteps } from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { plainText } from '../../../text/inline.ts'
import { walkState } from '../walking/state.ts'

const TIP_LENGTH = 60

interface RouteLook {
  /** Whether the dots are buttons that open their steps. */
  live?: boolean
  big?: boolean
}

/** Renders the steps of the current walkthrough as a line of dots, filled up to the current one. */
export function renderStepDots(step = stepNow(), { live = false, big = false }: RouteLook = {}): Html {
  const steps = walkSteps()
  if (steps.length === 0) return html``
  const risks = worstRisks()
  const kept = keptRoutes(steps)
  const look = `${live} ${big}`
  const stamp = `${step} ${[...risks]}`
  const last = kept.get(look)
  if (last?.stamp === stamp) return last.view
  const dots = dotGroups(steps).map(
    (group) => html`<span>${group.map((dot) => dotHtml(dot, step, live, risks.get(dot.at)))}</span>`,
  )
  const view = html`<div class="wroute${big && ' big'}"><i class="fill"></i>${dots}</div>`
  kept.set(look, { stamp, view })
  return view
}

/** The last result for each look, because most redraws don't change it. */
const keptRoutes = oncePer((_steps: readonly WalkStep[]) => new Map<string, { stamp: string; view: Html }>())

function dotHtml({ at, file, user, words }: Dot, step: number, live: boolean, risk: Risk['tier'] | undefined): Html {
  const classes = [at < step && 'done', at === step && 'on', user && 'user', risk].filter(Boolean).join(' ')
  if (!live) return html`<i class="${classes}"></i>`
  const tip = `${shortPath(file)} · ${words}${risk ? WARNINGS[risk] : ''}`
  return html`<button class="${classes}" data-walk-step="${at}" aria-label="Step ${at}" data-tip="${tip}"></button>`
}

/** Returns the current step. Without an open walkthrough, this is the last one shown in that of the whole change. */
function stepNow(): number {
  return tourState.tour?.step ?? walkState.stepPerWalk.get(walkKey()) ?? 0
}

const WARNINGS = { must: ' · before you merge', check: ' · worth checking' }

/** Returns the worst tier of the open risks, by step. */
function worstRisks(): Map<number, Risk['tier']> {
  const worst = new Map<number, Risk['tier']>()
  for (const risk of tourRisks().filter(isOpenRisk)) {
    for (const at of riskSteps(risk)) if (worst.get(at) !== 'must') worst.set(at, risk.tier)
  }
  return worst
}

interface Dot {
  /** Starts at 1. */
  at: number
  file: string
  user: boolean
  /** The start of its text. */
  words: string
}

/** Groups consecutive steps in the same file. */
const dotGroups = oncePer((steps: readonly WalkStep[]): readonly (readonly Dot[])[] => {
  const groups: Dot[][] = []
  for (const [place, { file, user = false, text }] of steps.entries()) {
    const said = plainText(text) || 'Also changed in this file'
    const words = said.length > TIP_LENGTH ? `${said.slice(0, TIP_LENGTH)}…` : said
    const dot = { at: place + 1, file, user, words }
    const last = groups.at(-1)
    if (last?.at(-1)?.file === file) last.push(dot)
    else groups.push([dot])
  }
  return groups
})

/** CSS classes that shorten the line of dots. They are added one after the other until it fits. */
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
const BEFORE_CENTER = 4

/** Returns how far the line is filled: up to the current step, or to the end if all steps are done. */
function fillWidth(route: HTMLElement): number {
  const dots = dotsOf(route)
  const { left } = route.getBoundingClientRect()
  const isDone = (dot: Element) => dot.classList.contains('done')
  const box = (dot: Element | undefined) => dot?.getBoundingClientRect() ?? { left, right: left, width: 0 }
  if (dots.length > 0 && dots.every(isDone)) return Math.max(0, box(dots.at(-1)).right - left - BEHIND_LAST)
  const at = box(dots.find((dot) => dot.classList.contains('on')) ?? dots.findLast(isDone))
  return Math.max(0, at.left + at.width / 2 - left - BEFORE_CENTER)
}

/** The last state of the line in the header. The animation to the next step starts there. */
let lastFill = { place: '', width: 0 }

const FILL_MS = 360

/** Fits the lines of dots in an element to its width, and fills them. */
export function fitRoutes(el: Element): void {
  // Skip diffs, because searching a large one takes long.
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
