import type { EntryPoint } from '../../common/records/findings.ts'
import type { Entries } from './entries.ts'
import type { Run } from './run.ts'

/** Puts the entry points on the map, with the files that answer them. */
export function addEntries(_run: Run, _entries: Entries): void {}

/**
 * Links the entry points to the changed files and unchanged screens that call them. Requests to the application's own
 * routes then lose their outbound effect.
 */
export function addCallers(_run: Run, _entries: Entries, _isGenerated: (path: string) => boolean): void {}

/** Whether a UI text uses an entry point. */
export function uiUses(_content: string, _entry: EntryPoint): boolean {
  return false
}

/** Of the entry points that a text was found to use, those that it means. */
export function mostSpecific(matched: readonly EntryPoint[], _content: string): EntryPoint[] {
  return [...matched]
}
