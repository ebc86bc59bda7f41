import type { Analysis } from '../../../common/records/analysis.ts'
import type { Complete } from '../models/model-client.ts'
import type { ModelSettings } from '../models/model-settings.ts'
import type { ChangeContext } from './change-context.ts'

/** Gathers what was said about a change. It starts `gh` and git, so only what has to be written calls it. */
export type ContextFn = () => Promise<ChangeContext>

/** For those who only look at what is written. */
export const NO_CONTEXT: ContextFn = async () => ({ commits: '', prBody: '', chat: '', touched: new Map() })

/** What every writer of a change's texts is handed. */
export interface WriteOptions {
  /** The repository's path: the last part of it names the folder of what was written. */
  repo: string
  worktree: string
  /** Names the change: the worktree's next one has another name. */
  change: string
  analysis: Analysis
  settings: ModelSettings
  context: ContextFn
  /** Another way to ask a model than the model client. */
  complete?: Complete
}
