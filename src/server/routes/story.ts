import type { AiErrorState } from '../../../common/records/ai.ts'
import type { ImpactsReply } from '../../../common/records/explanations.ts'
import { storyError } from '../../ai/models/answer.ts'
import { aiOffState } from '../../ai/models/model-settings.ts'
import { NO_CONTEXT } from '../../ai/prompts/write-options.ts'
import { explain } from '../../ai/story/explain.ts'
import { impactLines } from '../../ai/story/impact-lines.ts'
import { explainLines } from '../../ai/story/why.ts'
import { walkthrough } from '../../ai/walks/walkthrough.ts'
import { Refused } from '../../base/refused.ts'
import type { ChangeRoutes, Sent } from '../requests/route.ts'
import { type TextRequest, textRequest, textRoutes } from '../requests/text-routes.ts'
import { compareModels } from './compare-models.ts'

const MOST_LINES = 401

/** The story of a change, and explanations of files and lines. */
export const storyRoutes = {
  'POST /api/dev/compare-models': compareModels,

  'GET /api/impacts'(call) {
    const asked = textRequest(call)
    return asked ? readImpacts(asked) : { ...aiOffState(), lines: {} }
  },

  ...textRoutes({
    'GET /api/story': ({ engine, change, settings, query: { retry, force } }) =>
      engine.texts.readStory(change, settings, { retry: Boolean(retry), force: Boolean(force) }),

    'GET /api/explain'({ written, go, force, query }) {
      const asked = explain({ ...written, file: query.file || null, generate: go, force })
      return answerWith(asked, (explanation) => ({ state: 'ready' as const, explanation }))
    },

    async 'GET /api/why'({ engine, written, go, query }) {
      const lines = linesAsked(query)
      const brief = query.brief === '1'
      const walk = await walkthrough({ ...written, context: NO_CONTEXT, generate: false }).catch(() => null)
      const asked = explainLines({ ...written, ...lines, ...(walk && { walk }), generate: go, brief })
      return answerWith(asked, (answer) => {
        if (go) engine.usage.capture('why asked', { on: brief ? 'file' : query.on === 'step' ? 'step' : 'lines' })
        return { state: 'ready' as const, answer }
      })
    },
  }),
} satisfies ChangeRoutes

async function readImpacts({ engine, change, written }: TextRequest): Promise<ImpactsReply> {
  const { lines, missing } = await impactLines({ ...written, generate: false })
  if (missing === 0) return { state: 'ready', lines }
  const key = `${change.id}|impact|${written.analysis.generatedAt}`
  const error = engine.texts.writeOnce(key, async () => {
    await impactLines({ ...written, generate: true })
    engine.send('impacts', { session: change.id })
  })
  return error === undefined ? { state: 'working', lines } : { state: 'error', error, lines }
}

function linesAsked({ file = '', from = '', to = '' }: Sent<'GET /api/why'>['query']) {
  const isRange = /^[1-9]\d*$/.test(from) && /^\d+$/.test(to) && +to >= +from && +to - +from < MOST_LINES
  if (!file || !isRange) throw new Refused('Not a range of lines.')
  return { file, from: Number(from), to: Number(to) }
}

/** Waits for a text and returns the reply with it, or "none" if there is no text. */
async function answerWith<T, R>(
  asked: Promise<T | null>,
  reply: (text: T) => R,
): Promise<R | { state: 'none' } | AiErrorState> {
  try {
    const text = await asked
    return text ? reply(text) : { state: 'none' }
  } catch (error) {
    return { state: 'error', error: storyError(error) }
  }
}
