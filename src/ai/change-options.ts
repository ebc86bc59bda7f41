import { loadNotAProblem } from '../work/session/work-state.ts'
import type { WorktreeSession } from '../work/session/worktree-session.ts'
import type { Workspace } from '../work/workspace.ts'
import type { ModelSettings } from './models/model-settings.ts'
import { contextFor } from './prompts/change-context.ts'
import type { WriteOptions } from './prompts/write-options.ts'
import type { RiskOptions } from './risks/walk-risks.ts'

/** What the writers of a change's texts are handed; nothing before its first analysis. */
export interface ChangeOptions {
  writeOptions(session: WorktreeSession, settings: ModelSettings): WriteOptions | undefined
  riskOptions(session: WorktreeSession, settings: ModelSettings): Omit<RiskOptions, 'generate'> | undefined
}

export function createChangeOptions(ws: Workspace): ChangeOptions {
  function writeOptions(session: WorktreeSession, settings: ModelSettings): WriteOptions | undefined {
    const { id, repo, path, base, analysis } = session
    if (!analysis) return undefined
    const context = () => {
      const pr = ws.list().find((work) => work.id === id)?.pr
      return contextFor(path, base || 'HEAD', ws.agentsIn(id), pr)
    }
    return { repo, worktree: path, analysis, settings, context }
  }

  return {
    writeOptions,
    riskOptions(session, settings) {
      const all = writeOptions(session, settings)
      return all && { ...all, atlas: ws.atlases.get(session.repo) ?? null, notAProblem: loadNotAProblem(session.id) }
    },
  }
}
