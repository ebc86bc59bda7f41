import type { ModelSettings } from './model-settings.ts'

/** What one answered request to a model took. */
export interface CallUsage {
  /** The id asked for. */
  model: string
  ms: number
  /** In tokens, 0 where the answer doesn't say; `thinking` is a part of `output`. */
  input: number
  output: number
  thinking: number
}

/**
 * Asks a model for a JSON object and gives the answer's text; what fails is a `StoryError`. `onText` hears the whole text so far
 * whenever more of it arrives. Writers take the call as an argument, so that a comparison of models can count what it took.
 */
export type Complete = (
  settings: ModelSettings,
  prompt: string,
  model: string,
  onUsage?: (usage: CallUsage) => void,
  onText?: (soFar: string) => void,
) => Promise<string>
