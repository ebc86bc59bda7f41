import { engineUrl } from '../../../common/engine-api.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { redraw } from '../../core/state/redraw.ts'
import { exportedPage } from '../../core/state/state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { currentDiff } from '../model/scroll.ts'
import { nodeDetailState, type PeekEntry } from '../model/state.ts'
import { loadFileLines } from '../model/worktree-files.ts'

type Place = Pick<PeekEntry, 'file' | 'line'>

/**
 * Source files opened from a diff. Each selection has its own stack, so a file that loads late can't end up in another
 * one.
 */
type Stack = typeof nodeDetailState.peek
const isOpen = (stack: Stack) => nodeDetailState.peek === stack

/** Returns the element of the source file that is shown instead of the diff. */
export function peekElement(): HTMLElement | null {
  return [...byId('pane').children].find((el): el is HTMLElement => el.matches('.peek')) ?? null
}

export async function goToDefinition(token: HTMLElement, row: HTMLElement): Promise<void> {
  if (exportedPage) {
    toast('Go to definition needs the live app (quillmap up)')
    return
  }
  const stack = nodeDetailState.peek
  const isModule = token.classList.contains('mod')
  const name = isModule ? token.textContent.replace(/^['"`]|['"`]$/g, '') : token.textContent
  const url = engineUrl('GET /api/definition', {
    ...openChange(),
    path: row.dataset.file!,
    text: row.querySelector('.c')!.textContent,
    [isModule ? 'module' : 'name']: name,
  })
  const asked = getJson(url)
  const definition = await asked.then(
    (answer) => answer.definition,
    () => null,
  )
  if (!isOpen(stack)) return
  if (!definition) toast(`Couldn't find where ${name} is defined`)
  else if ('external' in definition) {
    toast(`${definition.name} comes from ${definition.external}, which isn't source in this worktree`)
  } else await openPeek(definition)
}

/** Shows a file of the worktree at a line instead of the diff, until the user goes back. */
export async function openPeek({ file, line, name, others = [] }: Place & { name: string; others?: Place[] }) {
  const stack = nodeDetailState.peek
  const lines = await loadSource(file, stack)
  if (!lines) return
  const code = currentDiff() ?? peekElement()
  const ret = { y: byId('pane').scrollTop, dy: code?.scrollTop ?? 0, dx: code?.scrollLeft ?? 0 }
  stack.push({ file, line, name, others, lines, ret })
  showPeekTarget()
}

/** Returns undefined if the file can't be read, after showing an error, or if the selection has changed. */
async function loadSource(file: string, stack: Stack): Promise<readonly string[] | undefined> {
  try {
    if (exportedPage) throw new Error('')
    const lines = await loadFileLines(file, 'source')
    return isOpen(stack) ? lines : undefined
  } catch (error) {
    const { message } = error as Error
    if (isOpen(stack)) toast(`Couldn't open ${fileName(file)}${message && `: ${message}`}`)
    return undefined
  }
}

/** Swaps the shown match with another one. */
export async function showOther({ file, line }: Place): Promise<void> {
  const stack = nodeDetailState.peek
  const shown = stack.at(-1)
  const lines = await loadSource(file, stack)
  if (!lines || !shown || stack.at(-1) !== shown) return
  const rest = shown.others.filter((other) => other.file !== file || other.line !== line)
  const others = [...rest, { file: shown.file, line: shown.line }]
  stack.splice(-1, 1, { ...shown, file, line, lines, others })
  showPeekTarget()
}

function showPeekTarget(): void {
  redraw('pane')
  peekElement()?.focus({ preventScroll: true })
}

/** Closes the source file and restores the scroll position from before. */
export function peekBack(): void {
  const left = nodeDetailState.peek.pop()
  if (!left) return
  redraw('pane')
  byId('pane').scrollTop = left.ret.y
  const code = currentDiff() ?? peekElement()
  code?.scrollTo(left.ret.dx, left.ret.dy)
  code?.focus({ preventScroll: true })
}
