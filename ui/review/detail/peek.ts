import type { DefinitionHit } from '../../../common/records/analysis.ts'
import { sessionQuery } from '../../core/engine/page-api.ts'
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

/** Every selection has a stack of its own, so that a file which loads late isn't put on that of the next one. */
type Stack = typeof nodeDetailState.peek
const isOpen = (stack: Stack) => nodeDetailState.peek === stack

/** The file that is looked at, in the diff's place. */
export function peekElement(): HTMLElement | null {
  return [...byId('pane').children].find((el): el is HTMLElement => el.matches('.peek')) ?? null
}

/** Looks up the name or module that was clicked in a row of code, and shows its definition. */
export async function goToDefinition(token: HTMLElement, row: HTMLElement): Promise<void> {
  if (exportedPage) {
    toast('Go to definition needs the live app (quillmap up)')
    return
  }
  const stack = nodeDetailState.peek
  const isModule = token.classList.contains('mod')
  const name = isModule ? token.textContent.replace(/^['"`]|['"`]$/g, '') : token.textContent
  const query = new URLSearchParams({
    path: row.dataset.file!,
    text: row.querySelector('.c')!.textContent,
    [isModule ? 'module' : 'name']: name,
  })
  const asked = getJson<{ definition: DefinitionHit | null }>(`/api/definition${sessionQuery()}&${query}`)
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

/** Shows a file of the worktree at a line, in place of the diff, until the person goes back. */
export async function openPeek({ file, line, name, others = [] }: Place & { name: string; others?: Place[] }) {
  const stack = nodeDetailState.peek
  const lines = await loadSource(file, stack)
  if (!lines) return
  const code = currentDiff() ?? peekElement()
  const ret = { y: byId('pane').scrollTop, dy: code?.scrollTop ?? 0, dx: code?.scrollLeft ?? 0 }
  stack.push({ file, line, name, others, lines, ret })
  showPeekTarget()
}

/** Undefined when the file can't be read, which the person is told, or when the stack isn't open any more. */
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

/** Has another match change places with the one that is shown. */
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

/** Goes back to where the person was when the file was opened. */
export function peekBack(): void {
  const left = nodeDetailState.peek.pop()
  if (!left) return
  redraw('pane')
  byId('pane').scrollTop = left.ret.y
  const code = currentDiff() ?? peekElement()
  code?.scrollTo(left.ret.dx, left.ret.dy)
  code?.focus({ preventScroll: true })
}
