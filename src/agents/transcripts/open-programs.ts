import { join } from 'node:path'
import { canBeWoken } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { namesIn } from '../../base/files/folders.ts'
import { isRunning, isSinceBoot } from '../../base/programs/processes.ts'
import { readJson } from '../../base/state/json-file.ts'
import { AGENTS } from '../kinds/agents.ts'
import type { OpenProgram } from '../kinds/contract.ts'

/** Returns the running programs that have a conversation open. Only some agents report this, in a file. */
export function openPrograms({ kind, sessionId }: Pick<AgentSession, 'kind' | 'sessionId'>): OpenProgram[] {
  const programs = canBeWoken(kind) && AGENTS[kind].programs
  if (!programs) return []
  const folder = programs.folder()
  return namesIn(folder).flatMap((name) => {
    const pid = Number(/^(\d+)\.json$/.exec(name)?.[1])
    if (!pid || !isRunning(pid)) return []
    const program = programs.read(readJson(join(folder, name), {}))
    // The file remains if the machine is switched off, and another process may have the same id afterwards.
    return program?.sessionId === sessionId && isSinceBoot(program.at) ? program : []
  })
}

/**
 * Whether the user has an agent work in a terminal or app. The engine's own run of the same conversation may have ended
 * meanwhile.
 */
export function worksForUser(agent: Pick<AgentSession, 'kind' | 'sessionId'>): boolean {
  return openPrograms(agent).some(({ isSingle, isIdle }) => !isSingle && !isIdle)
}
