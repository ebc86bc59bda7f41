import { mkdirSync, writeFileSync } from 'node:fs'
import { basename } from 'node:path'
import { asObject } from '../../../common/json-values.ts'
import type { Story } from '../../../common/records/story.ts'
import { askModel } from '../../ai/models/model-client.ts'
import { devSettings, hostedSettings, type ModelSettings, OPENROUTER_API } from '../../ai/models/model-settings.ts'
import { writeStory } from '../../ai/story/story.ts'
import { messageOf } from '../../base/message-of.ts'
import { Refused } from '../../base/refused.ts'
import { home } from '../../base/state/home.ts'
import type { ChangeCall, Sent } from '../requests/route.ts'

const MOST_MODELS = 6
const MODEL_ID = /^[\w.-]+\/[\w.:-]+$/
const PRICES_MS = 15_000

interface CompareResult extends Pick<Story, 'summary' | 'why'> {
  model: string
  seconds: number
  calls: number
  /** In tokens. */
  input: number
  output: number
  thinking: number
  /** In dollars; null if the price is unknown. */
  cost: number | null
  error: string
  bullets: string[]
  files: object[]
}

type CompareCall = ChangeCall & Sent<'POST /api/dev/compare-models'>

type Prices = ReadonlyMap<string, { input: number; output: number }>

/** Writes a change's story with several models in turn, to compare their quality, time and cost. */
export async function compareModels({ engine, change, body: { models } }: CompareCall): Promise<object> {
  const ids = (Array.isArray(models) ? models : []).filter((id) => typeof id === 'string' && MODEL_ID.test(id))
  const hosted = hostedSettings()
  const settings = devSettings() ?? (hosted && { ...hosted, compare: true })
  if (!settings || ids.length === 0) {
    throw new Refused(
      'Needs Quillo AI (signed in as an admin) or OPENROUTER_API_KEY, an analyzed change and { models: [...] }.',
    )
  }
  const written = engine.texts.writeOptions(change, settings)!
  const prices = await readPrices(devSettings()?.baseUrl ?? OPENROUTER_API)
  const results: CompareResult[] = []
  for (const model of ids.slice(0, MOST_MODELS)) results.push(await tryModel(model, settings, prices, written))

  const report = { at: new Date().toISOString(), change: change.review?.label ?? change.branch, results }
  mkdirSync(home('compare'), { recursive: true })
  writeFileSync(home('compare', `${Date.now()}.json`), JSON.stringify(report, null, 2))
  return report
}

async function tryModel(
  model: string,
  settings: ModelSettings,
  prices: Prices,
  written: Omit<Parameters<typeof writeStory>[0], 'settings'>,
): Promise<CompareResult> {
  const used = { calls: 0, input: 0, output: 0, thinking: 0 }
  const start = performance.now()
  let story: Story | undefined
  let error = ''
  try {
    story = await writeStory({
      ...written,
      settings: { ...settings, model, fileModel: model },
      // The cache folder is named after the last part, so the change's own texts aren't overwritten.
      repo: `compare/${basename(written.repo)}-${model.replace(/\W/g, '_')}`,
      summarize: true,
      force: true,
      complete: (by, prompt, id, _onUsage, onText) =>
        askModel(
          by,
          prompt,
          id,
          ({ input, output, thinking }) => {
            used.calls++
            used.input += input
            used.output += output
            used.thinking += thinking
          },
          onText,
        ),
    })
    error = story.error ?? ''
  } catch (failure) {
    error = messageOf(failure)
  }
  const price = prices.get(model)
  return {
    model,
    seconds: (performance.now() - start) / 1000,
    ...used,
    cost: price ? used.input * price.input + used.output * price.output : null,
    error,
    summary: story?.summary ?? '',
    why: story?.why ?? '',
    bullets: (story?.bullets ?? []).map(({ text }) => text),
    files: (story?.files ?? []).map(({ path, kind, role, change, why, whyLink, failed }) => ({
      path,
      kind,
      role,
      change,
      why: why ?? whyLink,
      failed,
    })),
  }
}

/** Returns the prices per token in dollars by model, or an empty map if the list can't be read. */
async function readPrices(api: string): Promise<Prices> {
  try {
    const answer = await fetch(`${api}/models`, { signal: AbortSignal.timeout(PRICES_MS) })
    const { data } = asObject(await answer.json())
    return new Map(
      (data as unknown[]).map(asObject).map(({ id, pricing }) => {
        const { prompt, completion } = asObject(pricing)
        return [String(id), { input: Number(prompt), output: Number(completion) }]
      }),
    )
  } catch {
    return new Map()
  }
}
