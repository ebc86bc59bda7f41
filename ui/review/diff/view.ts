import type { DiffHunk } from '../../../common/records/diff.ts'
import { type Html, html } from '../../kit/html.ts'

/**
 * The Code tab of the selected node. Its diff is an empty element, since a large one takes long to compare as text:
 * `drawDiff` fills it.
 */
export function renderCodeTab(): Html {
  return html``
}

/** Brings the rows of the pane's diff up to date. Call it after each drawing of the pane. */
export function drawDiff(): void {}

/** A file's whole diff as markup; with hunks, those in place of the file's own. */
export function renderFileDiff(_path: string, _since?: readonly DiffHunk[]): Html {
  return html``
}

/** Shows lines of the file around its hunks, at most 1,000 at once. */
export async function showMoreLines(_path: string, _from: number, _to: number): Promise<void> {}
