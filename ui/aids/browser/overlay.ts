import { html } from '../../kit/html.ts'

export interface Point {
  x: number
  y: number
}

/** What lies over the watched page, and gets the pointer while the reviewer points at things there. */
export interface Overlay {
  on(): boolean
  setOn(on: boolean): void
  count(): number
  load(): void
  draw(): void
  down(at: Point): void
  move(at: Point): void
  up(at: Point): void
  leave(): void
  send(): void
  /** The page moved, or went to another address. */
  locatePins(): void
  navigated(): void
  /** Another change is watched. */
  reset(): void
  /** Closes what is open over the page; true when there was something. */
  dismiss(): boolean
  trayTitle(): string
  trayHtml(): ReturnType<typeof html>
}

const nothing = () => {}

/** The overlay that is there: whoever has one puts its members in place. */
export const overlay: Overlay = {
  on: () => false,
  setOn: nothing,
  count: () => 0,
  load: nothing,
  draw: nothing,
  down: nothing,
  move: nothing,
  up: nothing,
  leave: nothing,
  send: nothing,
  locatePins: nothing,
  navigated: nothing,
  reset: nothing,
  dismiss: () => false,
  trayTitle: () => '',
  trayHtml: () => html``,
}
