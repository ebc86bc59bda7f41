import type { Address, BodyOf, EngineUrl } from '../../../common/engine-api.ts'
import { toast } from '../../kit/toast.ts'
import { pageState } from '../state/state.ts'
import { postJson } from './requests.ts'

interface MarkOptions {
  /** The id of the marked change, unless the marks are about the list of changes. */
  changeId?: string
  /** Sets the marks again, after those of the next engine have been loaded. By default, the request is repeated. */
  again?: () => void
}

interface Unsaved {
  changeId?: string
  changeName?: string
  again(): void
}

/** In the order in which the user set the marks. */
let unsaved: Unsaved[] = []

/** Saves marks of the user, such as viewed files. If the engine isn't running, the page keeps them for `saveAgain`. */
export async function saveMarks<A extends Address>(
  url: EngineUrl<A>,
  body: BodyOf<A>,
  options: MarkOptions = {},
): Promise<boolean> {
  const { changeId, again = () => void saveMarks(url, body, options) } = options
  const changeName = pageState.changes.find(({ id }) => id === changeId)?.change
  const { ok, status, error } = await postJson(url, body)
  if (status === 0) unsaved.push({ changeId, changeName, again })
  else if (!ok) toast(`Couldn't save that: ${error}`)
  return ok || status === 0
}

/**
 * Saves the marks that the page has kept. Must be called when the page has loaded the marks of the next engine, and for each
 * later list of changes, because the engine can't save the marks of a change that it hasn't analyzed yet.
 */
export function saveAgain(): void {
  const marks = unsaved
  unsaved = marks.filter((mark) => !isReady(mark))
  for (const mark of marks) if (!unsaved.includes(mark)) mark.again()
}

/** The worktree may contain another change by now, which has the same id. */
const isReady = ({ changeId, changeName }: Unsaved) =>
  !changeId ||
  pageState.changes.some(({ id, version, change }) => id === changeId && version > 0 && change === changeName)
