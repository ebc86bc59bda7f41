import { asObject, jsonIn } from '../../../common/json-values.ts'
import { askModel, type Complete } from '../models/model-client.ts'
import { cachedText, storeText } from './cache.ts'
import { keyOf } from './cache-keys.ts'

// By repository and cache key. Two worktrees with the same edits send the same prompts at the same time.
const running = new Map<string, Promise<string>>()

/** Caches models' answers by prompt: many edits leave it unchanged, for example that of a summary. */
export function reuseAnswers(repo: string, ask: Complete = askModel): Complete {
  return async (settings, prompt, model, onUsage, onText) => {
    const { baseUrl: server = '', opinion = '' } = settings
    const key = keyOf.answer({ server, model, opinion }, prompt)
    if (settings.anew) return remember(ask(settings, prompt, model, onUsage, onText))
    const known = cachedText(repo, key)
    if (known) return known.text
    const name = `${repo}|${key}`
    const other = running.get(name)
    if (other) return other
    const answer = remember(ask(settings, prompt, model, onUsage, onText))
    running.set(name, answer)
    try {
      return await answer
    } finally {
      running.delete(name)
    }

    async function remember(asked: Promise<string>): Promise<string> {
      const text = await asked
      if (saysSomething(text)) storeText(repo, key, { text })
      return text
    }
  }
}

/** Whether an answer is worth storing. If it is empty or no JSON, the next one may be better. */
const saysSomething = (answer: string): boolean =>
  Object.values(asObject(jsonIn(answer))).some((value) => (Array.isArray(value) ? value.length > 0 : Boolean(value)))
