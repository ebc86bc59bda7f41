import type { AiOffState } from '../../../common/records/ai.ts'
import type { ExplainReply, Explanation } from '../../../common/records/explanations.ts'
import type { Moves } from '../../core/change/lines-now.ts'
import { readAiText } from '../../core/engine/ai-texts.ts'
import { joinWishes, oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { sessionQuery } from '../../core/engine/page-api.ts'
import { redraw } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'

/** What is known of an explanation; "loading" until the engine has answered a wish to have it written. */
interface KeptExplanation {
  state: (ExplainReply | AiOffState)['state'] | 'loading'
  /** While another is written, and after the change moved on, the last one. */
  explanation?: Explanation
  error?: string
  /** The analysis that it was asked for. */
  analysis?: string
}

const explainCache = new Map<string, KeptExplanation>()

/** A folder's next change counts its versions anew. */
const analysisName = () => `${pageState.analysis?.version} of ${pageState.analysis?.generatedAt}`

const explainKey = (file: string | null) => `${pageState.openId}|${file ?? '*'}`

/** An answer for an earlier version has the places of that time. The one on the page has moved with the edits since. */
function followed(key: string, answer: Explanation): Explanation {
  const last = explainCache.get(key)?.explanation
  return answer.stale && last?.at === answer.at ? { ...last, stale: true } : answer
}

/** Keeps what is explained of files of the open change at its lines. */
export function followExplanations({ follow }: Moves): void {
  for (const [key, known] of explainCache) {
    const { explanation } = known
    if (!explanation?.file || key !== explainKey(explanation.file)) continue
    const place = <T extends { line?: number }>(at: T): T =>
      at.line ? { ...at, line: follow(explanation.file!, at.line) } : at
    const { points, check } = explanation
    explainCache.set(key, {
      ...known,
      explanation: { ...explanation, points: points.map(place), check: check.map(place) },
    })
  }
}

/** Of a file of the open change, or of the whole change. */
export function explanationOf(file: string | null): KeptExplanation | undefined {
  return explainCache.get(explainKey(file))
}

/** Nothing was asked yet about this version of the change. */
export function isUnasked(file: string | null): boolean {
  const known = explanationOf(file)
  return (!known || known.analysis !== analysisName()) && !load.runs(explainKey(file))
}

interface Wishes {
  /** One is written where there is none for the present diff, and with `force` always. */
  go?: boolean
  force?: boolean
}

/** Asks for an explanation; a model writes only with `go`. */
export function loadExplanation(file: string | null, wishes: Wishes = {}): void {
  void load(explainKey(file), { ...wishes, change: pageState.openId!, ...(file !== null && { file }) })
}

const load = oneAtATime(async (key, wish: Wishes & { change: string; file?: string }) => {
  const { change, file, go, force } = wish
  const analysis = analysisName()
  // Whoever comes back asks again.
  if (change !== pageState.openId) return
  if (go) {
    explainCache.set(key, { state: 'loading', explanation: explainCache.get(key)?.explanation, analysis })
    redraw('strip')
  }
  const query = [file && `&file=${encodeURIComponent(file)}`, go && '&go=1', force && '&force=1'].filter(Boolean)
  const reply = await readAiText<ExplainReply | AiOffState>(`/api/explain${sessionQuery()}${query.join('')}`)
  explainCache.set(key, {
    ...reply,
    analysis,
    ...(reply.state === 'ready' && { explanation: followed(key, reply.explanation) }),
  })
  if (change === pageState.openId) redraw('strip')
}, joinWishes)
