import type { AiErrorState } from '../../../common/records/ai.ts'
import type { ExplainReply, ImpactsReply, WhyReply } from '../../../common/records/explanations.ts'
import type { StoryReply } from '../../../common/records/story.ts'
import { storyError } from '../../ai/models/answer.ts'
import { storySettings } from '../../ai/models/model-settings.ts'
import { explain } from '../../ai/story/explain.ts'
import { impactLines } from '../../ai/story/impact-lines.ts'
import { explainLines } from '../../ai/story/why.ts'
import { aiOffState, NO_CONTEXT } from '../../ai/texts.ts'
import { walkthrough } from '../../ai/walks/walkthrough.ts'
import { startRun } from '../../ai/write-run.ts'
import { json } from '../requests/http.ts'
import type { ChangeRouteGroup } from '../requests/route.ts'
import { type TextRequest, textRoutes } from '../requests/text-routes.ts'
import { compareModels } from './compare-models.ts'

const MOST_LINES = 401

/** The story of a change, explanations and Why?: `/api/story`, `/api/explain` and others. */
export const storyRoutes: ChangeRouteGroup = (...given) => {
  const [, request, response, url] = given
  const { pathname } = url
  if (pathname === '/api/dev/compare-models' && request.method === 'POST') return compareModels(...given)
  if (pathname === '/api/impacts' && !storySettings()) return json(response, { ...aiOffState(), lines: {} })
  if (pathname === '/api/why' && storySettings() && !linesAsked(url)) {
    return json(response, { error: 'Not a range of lines.' }, 400)
  }
  return readTexts(...given)
}

const readTexts = textRoutes({
  '/api/story': readStory,
  '/api/explain': ({ url, written, go, force }): Promise<ExplainReply> => {
    const file = url.searchParams.get('file') || null
    const asked = explain({ ...written, file, generate: go, force })
    return answerWith(asked, (explanation) => ({ state: 'ready' as const, explanation }))
  },
  '/api/impacts': readImpacts,
  '/api/why': askWhy,
})

function readStory({ context, session, url, settings }: TextRequest): StoryReply {
  const { stories, storyTimers, storyRunning, storyQueued, storyKey, queueStory, ws } = context
  const { id, version } = session
  const [retry, force] = ['retry', 'force'].map((name) => Boolean(url.searchParams.get(name)))
  const before = stories.get(id)
  if (retry) {
    // Its story stays on the page meanwhile.
    if (before) stories.set(id, { ...before, key: '' })
    queueStory(id, { summarize: true, manual: true, force })
  }
  const entry = stories.get(id)
  const isRunning = storyRunning.has(id)
  const timer = storyTimers.get(id)
  if (entry?.key === storyKey(session, settings)) {
    const waiting = timer && !isRunning && { until: timer.until, reason: timer.reason }
    return { ...entry.story, ...(waiting && { waiting }) }
  }
  const working = { ...(entry?.story ?? { files: [] }), state: 'working' as const, model: settings.model }
  if (isRunning || storyQueued(id)) return working
  // A look doesn't try again what failed for this very version: the page looks whenever it hears of a failure.
  if (entry && !timer && entry.version === version) {
    if (entry.story.error) return { ...entry.story, state: 'error' }
    if (entry.story.files.some(({ failed }) => failed)) return entry.story
  }
  ws.focus(id)
  queueStory(id, { summarize: !entry?.story.summary, look: true })
  return working
}

async function readImpacts({ context, session, written }: TextRequest): Promise<ImpactsReply> {
  const { lines, missing } = await impactLines({ ...written, generate: false })
  if (missing === 0) return { state: 'ready', lines }
  const key = `${session.id}|impact|${written.analysis.generatedAt}`
  if (!context.walking.has(key)) {
    startRun(context.walking, key, async () => {
      await impactLines({ ...written, generate: true })
      context.send('impacts', { session: session.id })
    })
  }
  const error = context.walking.get(key)?.error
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

/** The reply with the text once it is there; "none" without one. */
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
