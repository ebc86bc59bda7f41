/** The columns of the map, from left to right. */
export const COLUMNS = ['ui', 'entries', 'handlers', 'services', 'data', 'effects'] as const

export type Column = (typeof COLUMNS)[number]

/** The index of each column. */
export const COLUMN = Object.fromEntries(COLUMNS.map((name, at) => [name, at])) as Readonly<Record<Column, number>>
