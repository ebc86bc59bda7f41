import { type Dirent, readdirSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'

/** What lies in a folder, by name; nothing for one that is missing or closed to us. */
export const namesIn = (folder: string): string[] => attempt(() => readdirSync(folder)) ?? []

/** The same, with what each is. */
export const entriesIn = (folder: string): Dirent[] => attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []
