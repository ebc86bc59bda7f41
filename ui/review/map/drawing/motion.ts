import { byId } from '../../../kit/markup/elements.ts'

/**
 * A movement of the view that usually takes so long, in milliseconds; no time for people who ask for less motion. The
 * library's own way leads far out and in again, past every box of a large map.
 */
export function movement(usual: number): { duration: number; interpolate: 'linear' } {
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
  // It divides by the map's width, and while the pane has the whole window there is none.
  const isHidden = byId('map').clientWidth === 0
  return { duration: isCalm || isHidden ? 0 : usual, interpolate: 'linear' }
}
