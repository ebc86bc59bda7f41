/** A number that came from outside; 0 for anything that is none. */
export const finite = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0)
