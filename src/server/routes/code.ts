import type { Analysis } from '../../../common/records/analysis.ts'
import type { WorktreeSession } from '../../work/worktree-session.ts'
import { type ChangeRouteGroup, NEXT } from '../route.ts'

/** A change's review model, and the worktree's code around it. */
export const codeRoutes: ChangeRouteGroup = (context, _request, response, url, _s, session, analysis) => {
  if (url.pathname !== '/api/analysis') return NEXT
  const text = analysisText(session, analysis, context.agent ?? analysis.agentCommand)
  response.writeHead(200, { 'content-type': 'application/json' }).end(text)
}

/** A review model is large and often asked for, so its text is made once for each version. */
function analysisText(session: WorktreeSession, analysis: Analysis, agentCommand: string | null): string {
  const { version } = session
  const key = `${version}|${agentCommand}`
  if (session.analysisJson?.key !== key) {
    session.analysisJson = { key, text: JSON.stringify({ ...analysis, version, agentCommand } satisfies Analysis) }
  }
  return session.analysisJson.text
}
