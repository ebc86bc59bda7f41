import { pageState } from '../../core/state/state.ts'
import { nodeById } from '../../review/model/selection.ts'

/** The file of the selected node; an entry point's is the one that it is declared in. */
export function selectedFile(): string | undefined {
  const node = pageState.sel === null ? undefined : nodeById(pageState.sel)
  return node?.type === 'sink' ? undefined : node?.file
}
