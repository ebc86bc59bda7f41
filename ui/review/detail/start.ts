import { shortPath } from '../../core/change/change-words.ts'
import { followLines } from '../../core/change/lines-now.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { openFileAt, selectedNode, selectNode, setSelectionPath } from '../model/selection.ts'
import { nodeDetailState } from '../model/state.ts'
import { splitIds, splitPlace } from '../parts/values.ts'
import { flowFolds } from './flow-groups.ts'
import { openWholeTree, setBranchOpen } from './flow-tree.ts'
import { openPeek, peekBack, showOther } from './peek.ts'

export function startDetail(): void {
  startPeeks()
  startFlow()
  on('click', '#pane [data-usage]', ({ dataset }) =>
    openUsage(splitPlace(dataset.usage!), dataset.removed !== undefined),
  )
}

function startPeeks(): void {
  followLines(({ follow }) => {
    const place = <T extends { file: string; line: number }>(at: T): T => ({ ...at, line: follow(at.file, at.line) })
    for (const entry of nodeDetailState.peek) Object.assign(entry, place(entry), { others: entry.others.map(place) })
  })
  on('click', '#peekBack', peekBack)
  on('click', '#peekMap', () => selectNode(`file:${nodeDetailState.peek.at(-1)!.file}`, 'code'))
  on('click', '#pane [data-other]', ({ dataset }) => void showOther(splitPlace(dataset.other!)))
  on('click', ':is(#pane, #phead) [data-rule]', ({ dataset }) => {
    const place = splitPlace(dataset.rule!)
    void openPeek({ ...place, name: fileName(place.file) })
  })
  on('click', '#pane [data-ipeek]', ({ dataset }) => {
    const node = selectedNode()
    if (node?.type === 'file') openInPeek(node.file, Number(dataset.ipeek))
  })
}

function openInPeek(file: string, line: number): void {
  void openPeek({ file, line, name: shortPath(file) })
}

function openUsage({ file, line }: { file: string; line: number }, isRemoved: boolean): void {
  reviewState.issueSel = null
  openFileAt(file, line, { compose: false, isRemoved })
  // An unchanged file has no diff, so show the line in its source.
  const node = selectedNode()
  if (node?.type === 'file' && node.file === file && node.status === 'context' && !exportedPage) openInPeek(file, line)
}

function startFlow(): void {
  const select = (ids: string[]) => {
    setSelectionPath(ids)
    renderAll()
  }
  on('click', '#pane [data-chain]', ({ dataset }) => {
    select([...pageState.selectedPath, ...splitIds(dataset.chain!)])
  })
  on('click', '#pane [data-upstream]', ({ dataset }) => select([dataset.upstream!, ...pageState.selectedPath]))
  const then = (run: () => void) => () => {
    run()
    redraw('pane')
  }
  on(
    'click',
    '#flowQuiet',
    then(() => (flowFolds.quiet = true)),
  )
  on(
    'click',
    '#flowReads',
    then(() => (flowFolds.reads = !flowFolds.reads)),
  )
  on(
    'click',
    '#flowFrom',
    then(() => (flowFolds.from = !flowFolds.from)),
  )
  on('click', '.flowtree [data-branch]', (step) => {
    setBranchOpen(step.dataset.branch!, !step.querySelector('[aria-expanded="true"]'))
    redraw('pane')
  })
  on('click', '#pane [data-tree]', ({ dataset }) => {
    openWholeTree(dataset.tree === 'open')
    redraw('pane')
  })
}
