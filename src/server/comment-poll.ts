import { statSync } from 'node:fs'
import type { Delivery } from '../agents/delivery/delivery.ts'
import { type BridgeHost, tellComments } from '../agents/runs/bridge-host.ts'
import { file } from '../comments/comment-file.ts'
import type { WorktreeSession } from '../work/session/worktree-session.ts'

/**
 * Notices comments that anybody changed, agents' commands in other processes above all. Gives the look at all comment
 * files, which is to be repeated; the pages aren't told of what it finds at first.
 */
export function createCommentPoll(
  host: BridgeHost,
  { noteChanges }: Pick<Delivery, 'noteChanges'>,
): () => Promise<void> {
  const stamps = new Map<string, string>()

  const look = async ({ id, path, base }: WorktreeSession) => {
    const before = stamps.get(id)
    const now = stampOf(file(path))
    if (before === now) return
    stamps.set(id, now)
    try {
      // At first sight too: an agent may have answered while no engine ran.
      await noteChanges(path, base)
    } finally {
      if (before !== undefined) tellComments(host, id)
    }
  }

  return async () => {
    await Promise.all([...host.ws.sessions.values()].filter((session) => session.active).map(look))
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
