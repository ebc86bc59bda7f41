import { loadNotAProblem } from '../work/change/work-state.ts'
import { isAnalyzed, type WorktreeSession } from '../work/change/worktree-session.ts'
import type { WorkTracker } from '../work/work-tracker.ts'
import type { OfChange } from './cache/earlier.ts'
import { reuseAnswers } from './cache/reuse-answers.ts'
import { type ModelSettings, storySettings } from './models/model-settings.ts'
import { contextFor } from './prompts/change-context.ts'
import type { WriteOptions } from './prompts/write-options.ts'
import type { RiskOptions } from './risks/walk-risks.ts'

/** Creates the options for writing a change's texts. They are undefined before its first analysis. */
export interface ChangeOptions {
  changeOf(change: WorktreeSession): OfChange | undefined
  writeOptions(change: WorktreeSession, settings: ModelSettings): WriteOptions | undefined
  riskOptions(change: WorktreeSession, settings: ModelSettings): Omit<RiskOptions, 'generate'> | undefined
  /** Aborts requests for models that are no longer selected, and for changes that are no longer in their worktree. */
  endOutdated(): void
}

export function createChangeOptions(tracker: WorkTracker): ChangeOptions {
  /** By change id, then by `endName`. */
  const ends = new Map<string, Map<string, AbortController>>()
  const signalFor = (id: string, change: string, settings: ModelSettings) => {
    const own = ends.get(id) ?? new Map<string, AbortController>()
    const name = endName(change, settings)
    const end = own.get(name) ?? new AbortController()
    ends.set(id, own.set(name, end))
    return end.signal
  }

  function changeOf(change: WorktreeSession): OfChange | undefined {
    if (!isAnalyzed(change)) return undefined
    const { repo, path, analysis, changeName } = change
    return { repo, worktree: path, analysis, change: changeName }
  }

  function writeOptions(tracked: WorktreeSession, settings: ModelSettings): WriteOptions | undefined {
    const { id, repo, path, base } = tracked
    const change = changeOf(tracked)
    if (!change) return undefined
    const context = () => {
      const pr = tracker.list().find((listed) => listed.id === id)?.pr
      return contextFor(path, base || 'HEAD', tracker.agents.in(id), pr)
    }
    const signal = signalFor(id, change.change, settings)
    return { ...change, settings: { ...settings, signal }, context, complete: reuseAnswers(repo) }
  }

  return {
    changeOf,
    writeOptions,
    riskOptions(change, settings) {
      const all = writeOptions(change, settings)
      return all && { ...all, atlas: tracker.atlases.get(change.repo) ?? null, notAProblem: loadNotAProblem(change.id) }
    },
    endOutdated() {
      const settings = storySettings()
      for (const [id, own] of ends) {
        const change = tracker.get(id)?.changeName
        const now = settings && change && endName(change, settings)
        for (const [name, end] of own) {
          if (name === now) continue
          end.abort()
          own.delete(name)
        }
        if (own.size === 0) ends.delete(id)
      }
    },
  }
}

const endName = (change: string, settings: ModelSettings) => `${writerOf(settings)}|${change}`

/** Returns a string that identifies the server and its models. */
export const writerOf = ({ baseUrl, model, fileModel }: ModelSettings): string => [baseUrl, model, fileModel].join('|')
