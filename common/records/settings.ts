import type { OFFERED_EDITORS } from '../editors.ts'

/** The source of AI texts: the hosted service, or a model server of the user's own. */
export type AiChoice = { provider: 'hosted' } | ({ provider: 'local' } & LocalModel)

export interface LocalModel {
  runner: 'ollama' | 'lmstudio' | 'custom'
  baseUrl: string
  model: string
  /** The model for texts about single files. Default: `model`. */
  fileModel?: string
}

/** The command of an editor, or "system" for the system's default app for folders. */
export type EditorChoice = (typeof OFFERED_EDITORS)[number]['command'] | 'system'

/** The user's settings, stored in `config.json` in the state folder. Absent ones have their default value. */
export interface EngineConfig {
  /** Both are on by default. */
  prefs?: { notifications?: boolean; badge?: boolean }
  /** Default: the first supported editor that is installed. Any other command can be set by hand. */
  editor?: EditorChoice | (string & {})
  /** Only set if the user has turned off AI texts or usage events. */
  aiOff?: true
  usageOff?: true
  ai?: AiChoice
  /** Answers of agents after this time count as new, in ISO 8601. */
  answersSince?: string
}
