import type { AiErrorState } from '../../../common/records/ai.ts'
import type { ExplainReply, ImpactsReply, WhyReply } from '../../../common/records/explanations.ts'
import type { StoryReply } from '../../../common/records/story.ts'
import { storyError } from '../../ai/models/answer.ts'
import { aiOffState, storySettings } from '../../ai/models/model-settings.ts'
import { NO_CONTEXT } from '../../ai/prompts/write-options.ts'
import { explain } from '../../ai/story/explain.ts'
import { impactLines } from '../../ai/story/impact-lines.ts'
import { explainLines } from '../../ai/story/why.ts'
import { walkthrough } from '../../ai/walks/walkthrough.ts'
import { json } from '../requests/http.ts'
import type { ChangeRouteGroup } from '../requests/route.ts'
import { type TextRequest, textRoutes } from '../requests/text-routes.ts'
import { compareModels } from './compare-models.ts'

const MOST_LINES = 401

/** The story of a change, and explanations of files and lines: `/api/story`, `/api/explain` and others. */
export const storyRoutes: ChangeRouteGroup = (call) => {
  const { request, response, url } = call
  const { pathname } = url
  if (pathname === '/api/dev/compare-models' && request.method === 'POST') return compareModels(call)
  if (pathname === '/api/impacts' && !storySettings()) return json(response, { ...aiOffState(), lines: {} })
  if (pathname === '/api/why' && storySettings() && !linesAsked(url)) {
    return json(response, { error: 'Not a range of lines.' }, 400)
  }
  return readTexts(call)
}

const readTexts = textRoutes({
  '/api/story': ({ context, change, url, settings }): StoryReply => {
    const [retry, force] = ['retry', 'force'].map((name) => Boolean(url.searchParams.get(name))) as [boolean, boolean]
    return context.readStory(change, settings, { retry, force })
  },
  '/api/explain': ({ url, written, go, force }): Promise<ExplainReply> => {
    const file = url.searchParams.get('file') || null
    const asked = explain({ ...written, file, generate: go, force })
    return answerWith(asked, (explanation) => ({ state: 'ready' as const, explanation }))
  },
  '/api/impacts': readImpacts,
  '/api/why': askWhy,
})

async function readImpacts({ context, change, written }: TextRequest): Promise<ImpactsReply> {
  const { lines, missing } = await impactLines({ ...written, generate: false })
  if (missing === 0) return { state: 'ready', lines }
  const key = `${change.id}|impact|${written.analysis.generatedAt}`
  const error = context.writeOnce(key, async () => {
    await impactLines({ ...written, generate: true })
    context.send('impacts', { session: change.id })
  })
  return error === undefined ? { state: 'working', lines } : { state: 'error', error, lines }
}

async function askWhy({ context, url, written, go }: TextRequest): Promise<WhyReply> {
  const { searchParams } = url
  const [brief, onStep] = [searchParams.get('brief') === '1', searchParams.get('on') === 'step']
  const walk = await walkthrough({ ...written, context: NO_CONTEXT, generate: false }).catch(() => null)
  const asked = explainLines({ ...written, ...linesAsked(url)!, ...(walk && { walk }), generate: go, brief })
  return answerWith(asked, (answer) => {
    if (go) context.usage.capture('why asked', { on: brief ? 'file' : onStep ? 'step' : 'lines' })
    return { state: 'ready' as const, answer }
  })
}

function linesAsked({ searchParams }: URL): { file: string; from: number; to: number } | undefined {
  const file = searchParams.get('file') ?? ''
  const [from, to] = ['from', 'to'].map((name) => searchParams.get(name) ?? '') as [string, string]
  const isRange = /^[1-9]\d*$/.test(from) && /^\d+$/.test(to) && +to >= +from && +to - +from < MOST_LINES
  return file && isRange ? { file, from: Number(from), to: Number(to) } : undefined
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
