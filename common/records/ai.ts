/** The reply for any AI text while AI is unavailable. */
export interface AiOffState {
  state: 'off'
  /** The user turned AI off. Absent if no model is set up. */
  disabled?: true
}

export interface AiErrorState {
  state: 'error'
  /** A sentence for the user. */
  error: string
}

/** Why a change's story isn't updated yet. */
export interface StoryWaiting {
  /** When writing starts, in milliseconds. */
  until: number
  /**
   * "gap": the last update is too recent; "agent": an agent may still be editing; "quiet": the last edit is too recent.
   */
  reason: 'gap' | 'agent' | 'quiet'
}

/** A model server found on this machine or at the configured address. */
export interface LocalServer {
  runner: 'ollama' | 'lmstudio' | 'custom'
  baseUrl: string
  /** Names of the models that can write text. */
  models: string[]
}
