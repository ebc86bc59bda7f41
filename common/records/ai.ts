/** The answer for any AI text while no AI can write. */
export interface AiOffState {
  state: 'off'
  /** The person turned AI off; absent when none is set up. */
  disabled?: true
}

/** The answer for an AI text whose last write failed. */
export interface AiErrorState {
  state: 'error'
  /** A sentence for the person. */
  error: string
}

/** What holds back the next write of a change's story. */
export interface StoryWaiting {
  /** When it begins, in milliseconds. */
  until: number
  /** The last write is too recent, an agent may go on editing, or the code has not been quiet for long enough. */
  reason: 'gap' | 'agent' | 'quiet'
}

/** A model server that answers on this machine, or at the address the person named. */
export interface LocalServer {
  runner: 'ollama' | 'lmstudio' | 'custom'
  baseUrl: string
  /** Names of the models that can write. */
  models: string[]
}
