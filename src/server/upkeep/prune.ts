import { rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { namesIn } from '../../base/files/folders.ts'
import { home } from '../../base/state/home.ts'
import { file as commentFile, readComments } from '../../comments/comment-file.ts'
import { loadAdded, saveAdded } from '../../work/session/added-work.ts'
import { loadSnapshots } from '../../work/session/work-state.ts'
import type { Workspace } from '../../work/workspace.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/** Keeps the state folder from only growing: removes what nothing has needed for long. */
export async function prune(ws: Workspace): Promise<void> {
  for (const folder of namesIn(home('stories'))) remove(olderThan(30 * DAY_MS, home('stories', folder)))
  for (const folder of [home(), ...[...ws.sessions.values()].map(({ path }) => dirname(commentFile(path)))]) {
    // What writers left behind that were killed.
    remove(olderThan(DAY_MS, folder).filter(({ name }) => name.endsWith('.tmp')))
  }

  // What is in use isn't known before every worktree was seen.
  await ws.whenChecked()
  if (!ws.isSorted) return
  const used = usedSnapshots(ws)
  remove(olderThan(7 * DAY_MS, home('snapshots')).filter(({ name }) => !used.has(name)))
  const gone = [...loadAdded()].filter((id) => !ws.get(id))
  if (gone.length > 0) saveAdded(gone, false)
}

/** What the reviewer viewed, and what agents' answers are or will be measured against. */
function usedSnapshots(ws: Workspace): Set<string> {
  const comments = [...ws.sessions.values()].flatMap(({ path }) => readComments(path))
  const spans = comments.flatMap(({ turns = [] }) => turns.flatMap(({ span }) => (span ? [span.from, span.to] : [])))
  const states = [...Object.values(loadSnapshots()), ...comments.map(({ baseline = {} }) => baseline), ...spans]
  return new Set(states.flatMap((state) => Object.values(state)))
}

interface Old {
  name: string
  file: string
}

function olderThan(age: number, folder: string): Old[] {
  const before = Date.now() - age
  return namesIn(folder)
    .map((name) => ({ name, file: join(folder, name) }))
    .filter(({ file }) => (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? before) < before)
}

function remove(files: readonly Old[]): void {
  for (const { file } of files) {
    try {
      rmSync(file)
    } catch {
      // It is tried again tomorrow.
    }
  }
}
