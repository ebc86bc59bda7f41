export interface Point {
  x: number
  y: number
}

/** The annotations on top of the watched page. */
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
  /** Called for each frame, since the page may have scrolled. */
  locatePins(): void
  navigated(): void
  /** Called when the user selects another tab, or none. */
  leaveTab(): void
  /** Called when the user opens another change. */
  reset(): void
  /** Closes the resolved note that is open. Returns true if there was one. */
  dismiss(): boolean
}

/** `startBrowserView` sets the members. */
export const overlay = {} as Overlay
