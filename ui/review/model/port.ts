import { fill } from '../../core/ports.ts'
import { pageState } from '../../core/state.ts'
import { effectPhrases, tableShapeLine } from '../flow/data-effects.ts'
import { gotoAttention, reviewFileOrder } from './attention.ts'
import { codeFileOf, nodeById, openFileAt, selectNode, setSelectionPath } from './selection.ts'
import { fileLines, forgetFileLines, loadFileLines } from './worktree-files.ts'

/** Offers the other rooms what belongs to neither map, pane nor diff alone. */
export function fillPort(): void {
  fill('review', {
    setSelectionPath,
    selectNode,
    nodeById,
    codeFileOf,
    openFileAt,
    reviewFileOrder,
    gotoAttention,
    forgetFileLines,
    sourceLines: fileLines,
    loadRefSource: (file) =>
      loadFileLines(file, 'source').then(
        () => true,
        () => false,
      ),
    effectPhrases: (ids, edges) => (pageState.A ? effectPhrases(pageState.A, ids, edges) : []),
    tableShapeLine: (table) => (pageState.A ? tableShapeLine(pageState.A, table) : ''),
  })
}
