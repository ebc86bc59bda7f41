import { oncePer } from '../../../common/once.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { RiskSet } from '../../../common/records/risks.ts'
import type { WalkPart } from '../../../common/records/walkthrough.ts'
import { cachedText, storeText } from '../cache/cache.ts'
import { type CacheKey, keyOf } from '../cache/cache-keys.ts'
import { lastOf, storeLast } from '../cache/earlier.ts'
import { askJson } from '../models/answer.ts'
import { askModel } from '../models/model-client.ts'
import type { ModelSettings } from '../models/model-settings.ts'
import { hunksOf } from '../prompts/patches.ts'
import type { WriteOptions } from '../prompts/write-options.ts'
import { type WalkedFiles, walkedFiles } from '../walks/walked-files.ts'
import { type CodeSearch, searchCode } from './code/code-search.ts'
import type { ReviewedFiles } from './code/excerpts.ts'
import { generateRisks } from './part-review.ts'
import { RISK_PROMPTS } from './risk-rules.ts'

export interface RiskOptions extends WriteOptions {
  /** Whether a model may be asked. If not, only cached risks of exactly these diffs are returned. */
  generate: boolean
  atlas: Atlas | null
  /** Headlines of the "behavior" risks that the user marked as no problem. */
  notAProblem: readonly string[]
}

interface WalkRiskOptions extends RiskOptions {
  /** A part of the walk plan. Without it, the whole change is reviewed. */
  part?: WalkPart
  force?: boolean
}

/** Returns null without files, or if nothing is cached and `generate` is off. A change's parts share `code`. */
export async function walkRisks(
  options: WalkRiskOptions,
  code: CodeSearch = searchCode(options.worktree),
): Promise<RiskSet | null> {
  const { repo, worktree, analysis, settings, part, generate, force, complete = askModel } = options
  const walked = await walkedFiles(options)
  const order = part ? walked.order.filter((path) => part.files.includes(path)) : walked.order
  if (order.length === 0) return null
  const model = riskModelOf(settings)
  const key = keyFor(analysis, model, order, walked)
  const known = force ? undefined : cachedText(repo, key)
  if (!generate || (known && !known.unsettled)) return known ?? null

  const lastKey = keyOf.lastRisks(worktree, part?.title)
  const found = await generateRisks({
    ...options,
    code,
    files: reviewed(order, walked),
    context: await options.context(),
    last: lastOf(options, lastKey, true)?.risks ?? [],
    ask: (prompt, how = {}) =>
      askJson((anew) => complete({ ...settings, feature: 'risks', anew: anew || force, ...how }, prompt, model)),
  })
  const set = { ...found, model, at: Date.now() }
  storeText(repo, key, set)
  storeLast(options, lastKey, set, order)
  return set
}

export const riskModelOf = ({ riskModel, model }: ModelSettings) => riskModel || model

const keysOf = oncePer((_: Analysis) => new Map<string, CacheKey<RiskSet>>())

/** Memoized, since it hashes all hunks and is needed on every visit. */
function keyFor(analysis: Analysis, model: string, order: readonly string[], { byPath }: WalkedFiles) {
  const keys = keysOf(analysis)
  const name = [model, ...order].join('\0')
  const key =
    keys.get(name) ??
    keyOf.risks(
      model,
      RISK_PROMPTS,
      order.map((path) => [path, byPath.get(path)!.hunks] as const),
    )
  keys.set(name, key)
  return key
}

function reviewed(order: readonly string[], { byPath, kinds }: WalkedFiles): ReviewedFiles {
  const files = order.map((path) => byPath.get(path)!)
  return {
    order,
    hunks: hunksOf(files),
    kinds,
    added: new Set(files.flatMap(({ path, status }) => (status === 'added' ? path : []))),
  }
}
