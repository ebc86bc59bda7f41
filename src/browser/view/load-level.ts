/** `level` is how much the quality of a tab's pictures is reduced, from 0 to 2. */
export interface LoadLevel {
  level: number
  /** Since when the machine's load has been too low for this level, in milliseconds. */
  calmSince: number
}

const CALM_MS = 30_000

/** Raises the level at once with the load per processor, and lowers it by one after each calm half minute. */
export function nextLevel({ level, calmSince }: LoadLevel, load: number, now: number): LoadLevel {
  const wanted = load > 2.5 ? 2 : load > 1.5 ? 1 : 0
  if (wanted >= level) return { level: wanted, calmSince: now }
  return now - calmSince > CALM_MS ? { level: level - 1, calmSince: now } : { level, calmSince }
}
