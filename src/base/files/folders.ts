import { type Dirent, readdirSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'

/** Returns an empty list if the folder can't be read. */
export const namesIn = (folder: string): string[] => attempt(() => readdirSync(folder)) ?? []

export const entriesIn = (folder: string): Dirent[] => attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []
