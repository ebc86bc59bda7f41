import { fill } from '../../core/ports.ts'
import { keepScroll, redraw } from '../../core/redraw.ts'
import { on } from '../../kit/events.ts'
import { lineCount, renderTokens, tokenizeLine } from '../../text/highlight.ts'
import { highlightLanguage } from '../../text/languages.ts'
import { currentDiff, scrollIntoPane } from '../model/scroll.ts'
import { codeFileOf, selectedNode } from '../model/selection.ts'
import { diffState } from '../model/state.ts'
import { diffLineClick } from './clicks.ts'
import { activateCursorRow, commentAtCursor, expandNearestFold, moveCursorLine, moveToChangeBlock } from './cursor.ts'
import { showMoreLines } from './more-lines.ts'
import { setSinceMode } from './since.ts'
import { renderFileDiff } from './view.ts'

/** Puts the diff's handlers and port members in place. */
export function startDiff(): void {
  const drawPane = () => keepScroll(() => redraw('pane'))
  on('click', '#pane .ln[data-file]', (row, event) => diffLineClick(row, event as MouseEvent))
  on('click', '#pane [data-exp]', ({ dataset }) => {
    const [from, to] = dataset.exp!.split('|').map(Number)
    void showMoreLines(dataset.expFile!, from!, to!)
  })
  on('click', '#pane [data-showdel]', ({ dataset }) => {
    diffState.shownDeletedFiles.add(dataset.showdel!)
    drawPane()
  })
  on('click', '#pane [data-since]', ({ dataset }) => {
    const node = selectedNode()
    const path = node && codeFileOf(node)
    if (path) setSinceMode(path, dataset.since as 'since' | 'whole')
    drawPane()
  })
  fill('review', {
    currentDiff,
    scrollIntoPane,
    moveCursorLine,
    moveToChangeBlock,
    expandNearestFold,
    activateCursorRow,
    commentAtCursor,
    forgetDiffCursor: (path) => void diffState.diffCursors.delete(path),
    setSinceMode,
    renderFileDiff: (path) => renderFileDiff(path),
    lineCount,
    highlightLanguage,
    tokenizeLine,
    renderTokens: (tokens) => renderTokens(tokens),
  })
}
