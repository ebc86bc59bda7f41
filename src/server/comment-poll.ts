import { statSync } from 'node:fs'
import { type BridgeHost, tellComments } from '../agents/bridge-host.ts'
import type { Delivery } from '../agents/delivery.ts'
import { file } from '../comments/comment-file.ts'
import type { WorktreeSession } from '../work/worktree-session.ts'

/**
 * Notices comments that anybody changed, agents' commands in other processes above all. Gives the look at all comment
 * files, which is to be repeated; the first look at a file only remembers it.
 */
export function createCommentPoll(
  host: BridgeHost,
  { noteChanges }: Pick<Delivery, 'noteChanges'>,
): () => Promise<void> {
  const stamps = new Map<string, string>()

  const isChanged = ({ id, path }: WorktreeSession) => {
    const before = stamps.get(id)
    const now = stampOf(file(path))
    stamps.set(id, now)
    return before !== undefined && before !== now
  }

  const tell = async ({ id, path, base }: WorktreeSession) => {
    try {
      await noteChanges(path, base)
    } finally {
      tellComments(host, id)
    }
  }

  return async () => {
    const changed = [...host.ws.sessions.values()].filter((session) => session.active && isChanged(session))
    await Promise.all(changed.map(tell))
  }
}

/** Every write makes a new file, so two within one tick of the clock differ as well. */
function stampOf(path: string): string {
  try {
    const { ino, mtimeNs } = statSync(path, { bigint: true })
    return `${ino} ${mtimeNs}`
  } catch {
    // Mostly there is none. Where it can't be read, the other worktrees' comments must be told all the same.
    return ''
  }
}
