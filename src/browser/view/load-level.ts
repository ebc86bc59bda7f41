/** How light the pictures of a tab are, from 0 (full) to 2, and since when the machine has had less to do than that. */
export interface LoadLevel {
  level: number
  /** In milliseconds. */
  calmSince: number
}

const CALM_MS = 30_000

/** A level rises at once with the machine's load per processor, and falls one step after each calm half minute. */
export function nextLevel({ level, calmSince }: LoadLevel, load: number, now: number): LoadLevel {
  const wanted = load > 2.5 ? 2 : load > 1.5 ? 1 : 0
  if (wanted >= level) return { level: wanted, calmSince: now }
  return now - calmSince > CALM_MS ? { level: level - 1, calmSince: now } : { level, calmSince }
}
