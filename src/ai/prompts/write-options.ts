import type { Analysis } from '../../../common/records/analysis.ts'
import type { Complete } from '../models/model-client.ts'
import type { ModelSettings } from '../models/model-settings.ts'
import type { ChangeContext } from './change-context.ts'

/** Starts `gh` and git, so call it only before asking a model. */
export type ContextFn = () => Promise<ChangeContext>

/** For callers that only read existing texts. */
export const NO_CONTEXT: ContextFn = async () => ({ commits: '', prBody: '', chat: '', touched: new Map() })

export interface WriteOptions {
  /** Path of the repository. Its last part names the cache folder. */
  repo: string
  worktree: string
  /** Name of the change. */
  change: string
  analysis: Analysis
  settings: ModelSettings
  context: ContextFn
  /** Default: `askModel`. */
  complete?: Complete
}
