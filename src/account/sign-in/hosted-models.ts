import { asObject } from '../../../common/json-values.ts'
import { DEFAULT_FILE_MODEL, DEFAULT_MODEL } from '../../../common/model-names.ts'

const FRESH_MS = 60_000

export interface AiModels {
  model: string
  fileModel: string
  riskModel: string
}

/** Caches which models the hosted AI uses. */
export class HostedModels {
  /** If there is no model for risks, the one for stories is used. */
  readonly #models = { story: DEFAULT_MODEL, file: DEFAULT_FILE_MODEL, risks: '' }
  readonly #read: () => Promise<unknown>
  readonly #now: () => number
  #readAt = 0

  /** `read` returns the backend's rows, or nothing if they aren't available. */
  constructor(read: () => Promise<unknown>, now: () => number) {
    this.#read = read
    this.#now = now
  }

  /** Returns at once. A change on the backend arrives here about a minute later. */
  current(): AiModels {
    if (this.#now() - this.#readAt > FRESH_MS) {
      this.#readAt = this.#now()
      this.#read().then(
        (rows) => this.apply(rows),
        () => {},
      )
    }
    const { story, file, risks } = this.#models
    return { model: story, fileModel: file, riskModel: risks || story }
  }

  apply(rows: unknown): void {
    if (!Array.isArray(rows)) return
    this.#readAt = this.#now()
    for (const row of rows) {
      const { feature, ai_model_id: model } = asObject(row)
      if (typeof model !== 'string') continue
      if (feature === 'story' || feature === 'file' || feature === 'risks') this.#models[feature] = model
    }
  }
}
