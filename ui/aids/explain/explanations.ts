import { engineUrl } from '../../../common/engine-api.ts'
import type { AiOffState } from '../../../common/records/ai.ts'
import type { ExplainReply, Explanation } from '../../../common/records/explanations.ts'
import type { Moves } from '../../core/change/lines-now.ts'
import { readAiText } from '../../core/engine/ai-texts.ts'
import { joinWishes, oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { redraw } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'

/** "loading" until the engine has answered a request to write one. */
interface KeptExplanation {
  state: (ExplainReply | AiOffState)['state'] | 'loading'
  /** While a new one is being written, this is the previous one. */
  explanation?: Explanation
  error?: string
  /** The analysis that it was requested for. */
  analysis?: string
}

const explainCache = new Map<string, KeptExplanation>()

/** The next change in a worktree restarts the version numbers. */
const analysisName = () => `${pageState.analysis?.version} of ${pageState.analysis?.generatedAt}`

const explainKey = (file: string | null) => `${pageState.openId}|${file ?? '*'}`

/** An outdated explanation has old line numbers. The cached copy has been moved with the edits since, so keep it. */
function followed(key: string, answer: Explanation): Explanation {
  const last = explainCache.get(key)?.explanation
  return answer.stale && last?.at === answer.at ? { ...last, stale: true } : answer
}

/** Moves the lines in explanations of the open change after an edit. */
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

/** Returns the explanation of a file, or of the whole change (null). */
export function explanationOf(file: string | null): KeptExplanation | undefined {
  return explainCache.get(explainKey(file))
}

/** Whether no explanation was requested yet for this version of the change. */
export function isUnasked(file: string | null): boolean {
  const known = explanationOf(file)
  return (!known || known.analysis !== analysisName()) && !load.runs(explainKey(file))
}

interface Wishes {
  /** Writes an explanation if there is none for the current diff, and with `force` in any case. */
  go?: boolean
  force?: boolean
}

/** Loads an explanation. A model writes one only with `go`. */
export function loadExplanation(file: string | null, wishes: Wishes = {}): void {
  void load(explainKey(file), { ...wishes, change: pageState.openId!, ...(file !== null && { file }) })
}

const load = oneAtATime(async (key, wish: Wishes & { change: string; file?: string }) => {
  const { change, file, go, force } = wish
  const analysis = analysisName()
  // The user has opened another change. This one is requested again when they return.
  if (change !== pageState.openId) return
  if (go) {
    explainCache.set(key, { state: 'loading', explanation: explainCache.get(key)?.explanation, analysis })
    redraw('strip')
  }
  const reply = await readAiText(engineUrl('GET /api/explain', { ...openChange(), file, go, force }))
  explainCache.set(key, {
    ...reply,
    analysis,
    ...(reply.state === 'ready' && { explanation: followed(key, reply.explanation) }),
  })
  if (change === pageState.openId) redraw('strip')
}, joinWishes)
