/** The columns of the map, from left to right. A box has the position of its column here. */
export const COLUMNS = ['ui', 'entries', 'handlers', 'services', 'data', 'effects'] as const

export type Column = (typeof COLUMNS)[number]

/** The position of each. */
export const COLUMN = Object.fromEntries(COLUMNS.map((name, at) => [name, at])) as Readonly<Record<Column, number>>
