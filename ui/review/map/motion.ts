/**
 * A movement of the view that usually takes so long, in milliseconds; no time for people who ask for less motion. The
 * library's own way leads far out and in again, past every box of a large map.
 */
export function movement(usual: number): { duration: number; interpolate: 'linear' } {
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
  return { duration: isCalm ? 0 : usual, interpolate: 'linear' }
}
