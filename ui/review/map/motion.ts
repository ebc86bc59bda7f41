/** How long a movement of the view takes, in milliseconds; no time for people who ask for less motion. */
export function moveTime(usual: number): number {
  return matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : usual
}
