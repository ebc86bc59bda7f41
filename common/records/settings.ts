import type { OFFERED_EDITORS } from '../editors.ts'

/** What writes the AI texts: the hosted service, or a model server on this machine. */
export type AiChoice = { provider: 'hosted' } | ({ provider: 'local' } & LocalModel)

export interface LocalModel {
  runner: 'ollama' | 'lmstudio' | 'custom'
  baseUrl: string
  model: string
  /** The model for single files; the same one when none is named. */
  fileModel?: string
}

/** An editor by its command, or whatever the system opens folders with. */
export type EditorChoice = (typeof OFFERED_EDITORS)[number]['command'] | 'system'

/** The person's settings, `config.json` in the state folder. An absent member means its default. */
export interface EngineConfig {
  /** Both on unless false. */
  prefs?: { notifications?: boolean; badge?: boolean }
  /** Absent: the first known editor that is installed. A command set by hand also counts. */
  editor?: EditorChoice | (string & {})
  /** Written only when the person turned AI texts, or usage events, off. */
  aiOff?: true
  usageOff?: true
  ai?: AiChoice
  /** From when on agents' answers count as new, in ISO 8601. */
  answersSince?: string
}
