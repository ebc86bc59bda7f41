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
  /** The reviewer goes to another tab, or to none. */
  leaveTab(): void
  /** Another change is watched. */
  reset(): void
  /** Closes what is open over the page; true when there was something. */
  dismiss(): boolean
}

/** `startBrowserView` puts its members in place. */
export const overlay = {} as Overlay
