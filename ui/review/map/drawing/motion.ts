import { byId } from '../../../kit/markup/elements.ts'

/**
 * Returns the animation of a movement that usually takes `usual` milliseconds, or none if the user prefers reduced
 * motion. The library's default would zoom far out and in again, and render every box of a large map on the way.
 */
export function movement(usual: number): { duration: number; interpolate: 'linear' } {
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
  // The library divides by the map's width, which is 0 while the pane fills the window.
  const isHidden = byId('map').clientWidth === 0
  return { duration: isCalm || isHidden ? 0 : usual, interpolate: 'linear' }
}
