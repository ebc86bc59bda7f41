import type { ServerResponse } from 'node:http'
import { trimmed } from '../../../common/json-values.ts'
import { RUNNER_NAME } from '../../../common/model-servers.ts'
import type { LocalModel } from '../../../common/records/settings.ts'
import { findLocalServers, testLocal, validBaseUrl } from '../../ai/models/local-models.ts'
import { localChoice } from '../../ai/models/model-settings.ts'
import { updateConfig } from '../../base/state/settings.ts'
import type { EngineContext } from '../context/context.ts'
import { type Body, body, json, oneOf } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'

const RUNNERS = Object.keys(RUNNER_NAME) as LocalModel['runner'][]

/** The source of the AI texts: `/api/ai`, and the model servers to choose from: `/api/ai/local`. */
export const aiSourceRoutes: RouteGroup = async ({ context, request, response, url }) => {
  if (url.pathname === '/api/ai/local') {
    const custom = url.searchParams.get('custom') ?? ''
    return json(response, { servers: await findLocalServers(custom, savedServer()) })
  }
  if (url.pathname !== '/api/ai' || request.method !== 'POST') return NEXT
  return choose(context, response, await body(request))
}

/** Returns the address of the user's own server, which a search of the default ports misses. */
function savedServer(): string {
  const choice = localChoice()
  return choice?.runner === 'custom' ? choice.baseUrl : ''
}

async function choose(context: EngineContext, response: ServerResponse, input: Body): Promise<void> {
  // Earlier versions used the second name for the hosted service.
  if (input.provider === 'hosted' || input.provider === 'openrouter') {
    updateConfig((config) => ({ ...config, ai: { provider: 'hosted' } }))
    context.queueStories()
    return json(response, { ok: true })
  }
  const choice = localModel(input)
  if (!choice) return json(response, { error: 'Pick a server and a model.' }, 400)
  // The test may take minutes, so the other settings are only read after it.
  const answer = await testLocal(choice)
  if (!answer.ok) return json(response, { error: answer.error }, 502)
  updateConfig((config) => ({ ...config, ai: { provider: 'local', ...choice } }))
  context.queueStories()
  json(response, { ok: true, ms: answer.ms })
}

function localModel(input: Body): LocalModel | undefined {
  const runner = oneOf(RUNNERS, input.runner)
  const [baseUrl, model] = [trimmed(input.baseUrl), trimmed(input.model)]
  if (!runner || !validBaseUrl(baseUrl) || !model) return undefined
  return { runner, baseUrl, model, fileModel: trimmed(input.fileModel) || model }
}
