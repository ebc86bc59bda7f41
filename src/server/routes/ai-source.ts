import { trimmed } from '../../../common/json-values.ts'
import { RUNNER_NAME } from '../../../common/model-servers.ts'
import type { LocalModel } from '../../../common/records/settings.ts'
import { findLocalServers, testLocal, validBaseUrl } from '../../ai/models/local-models.ts'
import { localChoice } from '../../ai/models/model-settings.ts'
import { Refused } from '../../base/refused.ts'
import { updateConfig } from '../../base/state/settings.ts'
import { oneOf } from '../requests/http.ts'
import { DONE, type Routes, type Sent } from '../requests/route.ts'

const RUNNERS = Object.keys(RUNNER_NAME) as LocalModel['runner'][]

/** The source of the AI texts, and the model servers to choose from. */
export const aiSourceRoutes = {
  'GET /api/ai/local': async ({ query }) => ({ servers: await findLocalServers(query.custom ?? '', savedServer()) }),

  async 'POST /api/ai'({ engine, body }) {
    // Earlier versions used the second name for the hosted service.
    if (body.provider === 'hosted' || body.provider === 'openrouter') {
      updateConfig((config) => ({ ...config, ai: { provider: 'hosted' } }))
      engine.texts.queueStories()
      return DONE
    }
    const choice = localModel(body)
    if (!choice) throw new Refused('Pick a server and a model.')
    // The test may take minutes, so the other settings are only read after it.
    const answer = await testLocal(choice)
    if (!answer.ok) throw new Refused(answer.error, 502)
    updateConfig((config) => ({ ...config, ai: { provider: 'local', ...choice } }))
    engine.texts.queueStories()
    return { ok: true, ms: answer.ms }
  },
} satisfies Routes

/** Returns the address of the user's own server, which a search of the default ports misses. */
function savedServer(): string {
  const choice = localChoice()
  return choice?.runner === 'custom' ? choice.baseUrl : ''
}

function localModel(input: Sent<'POST /api/ai'>['body']): LocalModel | undefined {
  const runner = oneOf(RUNNERS, input.runner)
  const [baseUrl, model] = [trimmed(input.baseUrl), trimmed(input.model)]
  if (!runner || !validBaseUrl(baseUrl) || !model) return undefined
  return { runner, baseUrl, model, fileModel: trimmed(input.fileModel) || model }
}
