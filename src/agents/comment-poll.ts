import { statSync } from 'node:fs'
import { file } from '../comments/comment-file.ts'
import { noteChanges } from './answer-changes.ts'
import { type BridgeHost, tellComments } from './bridge-host.ts'

const POLL_MS = 1000

/** Tells the pages of every change to a worktree's comments, whoever made it: agents write them without asking the engine. */
export function pollComments(host: BridgeHost, pollMs = POLL_MS): NodeJS.Timeout {
  const stamps = new Map<string, string>()
  return setInterval(() => {
    for (const { id, path, base, active } of host.ws.sessions.values()) {
      if (!active) continue
      const [before, now] = [stamps.get(id), stampOf(file(path))]
      stamps.set(id, now)
      if (before === undefined || before === now) continue
      noteChanges(path, base || 'HEAD')
        .catch((error) => host.ws.emit('log', `couldn't note what an answer changed in ${path}: ${error}`))
        .finally(() => tellComments(host, id))
    }
  }, pollMs)
}

/** Every write is a rename, so the file is another one even when it is written twice within one tick of the clock. */
function stampOf(path: string): string {
  try {
    const stat = statSync(path, { bigint: true, throwIfNoEntry: false })
    return stat ? `${stat.ino} ${stat.mtimeNs}` : ''
  } catch {
    return ''
  }
}
