import { asList, asObject, type JsonObject, trimmed } from '../../../common/json-values.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Explanation } from '../../../common/records/explanations.ts'
import { fileId } from '../../analysis/reading/map.ts'
import { cachedText, storeText } from '../cache/cache.ts'
import { keyOf } from '../cache/cache-keys.ts'
import { lastOf, storeLast } from '../cache/earlier.ts'
import { isGrounded } from '../checks/grounding.ts'
import { sourceCheckOut } from '../checks/sources.ts'
import { flowOrder } from '../files/flow-order.ts'
import { askJson, objectWith } from '../models/answer.ts'
import { askModel } from '../models/model-client.ts'
import { type ChangeContext, contextLines } from '../prompts/change-context.ts'
import { type HunksOf, hunksOf, patchOf, rawPatch } from '../prompts/patches.ts'
import { numberedPaths, promptOf, section } from '../prompts/prompt.ts'
import type { WriteOptions } from '../prompts/write-options.ts'

const FILE_CHARS = 24_000
const CHANGE_CHARS = 60_000
const EACH_CHARS = 4000
const CONNECTED = { files: 4, chars: 3000 }
const MOST = { points: 6, connects: 6, check: 3, sources: 3 }

export interface ExplainOptions extends WriteOptions {
  /** Null for the whole change. */
  file: string | null
  /** Whether a model may be asked. If not, only an existing explanation is returned. */
  generate: boolean
  force?: boolean
}

/**
 * Explains the change to a file, or the whole change. Without `generate`, returns the last explanation, marked as
 * `stale` after an edit. Null if there is none, or if the file isn't part of the change.
 */
export async function explain(options: ExplainOptions): Promise<Explanation | null> {
  const { repo, worktree, analysis, settings, file, generate, force, complete = askModel } = options
  const hunks = hunksOf(analysis.files)
  if (file !== null && !hunks.has(file)) return null
  const order = flowOrder(analysis)
  const key = keyOf.explanation(settings.model, file, diffsOf(order, hunks, file, rawPatch))
  const known = force ? undefined : cachedText(repo, key)
  if (known) return known
  const lastKey = keyOf.lastExplanation(worktree, file)
  if (!generate) {
    const last = lastOf(options, lastKey)
    return last ? { ...last, stale: true } : null
  }

  const connected = file === null ? [] : connectedTo(file, analysis, hunks)
  const context = await options.context()
  const diffs = diffsOf(order, hunks, file, patchOf)
  const prompt = promptOf(
    rulesFor(file),
    section('All changed files, in the order a request runs through them', numberedPaths(order)),
    ...contextLines(context),
    section(file === null ? 'The diffs' : 'The diff', diffs),
    ...connected.map((path) => section(`${path} (connected)`, patchOf(hunks.get(path)!, path, CONNECTED.chars))),
  )
  const ask = (anew: boolean) =>
    complete({ ...settings, personWaits: true, anew: anew || force }, prompt, settings.model)
  const answer = await askJson(ask, objectWith('points', 'connects', 'check'))
  const shown = [diffs, ...connected.map((path) => rawPatch(hunks.get(path)!, path))].join('\n')
  const isOther = (path: unknown): path is string => typeof path === 'string' && path !== file && hunks.has(path)
  const explanation = {
    file,
    ...checked(answer, shown, context, isOther),
    model: settings.model,
    at: Date.now(),
  }
  storeText(repo, key, explanation)
  storeLast(options, lastKey, explanation, file === null ? order : [file])
  return explanation
}

function diffsOf(order: readonly string[], hunks: HunksOf, file: string | null, show: typeof patchOf): string {
  const block = (path: string, limit: number) => `### ${path}\n${show(hunks.get(path)!, path, limit)}`
  if (file !== null) return block(file, FILE_CHARS)
  let text = ''
  for (const path of order) {
    if (text.length > CHANGE_CHARS) break
    text += `${text && '\n\n'}${block(path, EACH_CHARS)}`
  }
  return text.slice(0, CHANGE_CHARS)
}

/** Returns the changed files that the map connects to this one. */
function connectedTo(file: string, { edges }: Analysis, hunks: HunksOf): string[] {
  const id = fileId(file)
  const ends = edges.flatMap(({ from, to }) => (from === id ? to : to === id ? from : []))
  const paths = [...hunks.keys()].filter((path) => path !== file)
  const byId = new Map(paths.map((path) => [fileId(path), path]))
  return [...new Set(ends)].flatMap((end) => byId.get(end) ?? []).slice(0, CONNECTED.files)
}

const rulesFor = (file: string | null) => `You explain a change to the developer who reviews it.
Write plain language. No hype, no markdown inside strings but backticks around names from the code.
Explain ${file === null ? 'the change as a whole' : `the change to ${file}`}.

points: 3 to ${MOST.points} short points on what changed and what it does, each under 140 characters. Name real functions, types or fields in backticks. Give as line the line of the new file that a point is about, when there is one.
connects: ${
  file === null
    ? 'how the pieces fit together, in the order in which the flow runs, each with files, the paths that it covers.'
    : 'how this file fits with the other changed files, each with text and files, their paths.'
}
check: up to ${MOST.check} things that deserve a reviewer's look: a risk, an edge case, a problem with the order of things. Only what the diff shows, with line when there is one; [] when nothing stands out.
sources: where the reason for the change is written, if anywhere: kind (chat, commit or pr), ref (a commit's sha) and quote (the exact words).
Never make up a name: name only what stands in the diffs.

Answer with JSON only, in this shape:
{"points":[{"text":"...","line":1}],"connects":[{"text":"...","files":["..."]}],"check":[{"text":"...","line":1}],"sources":[{"kind":"...","ref":"...","quote":"..."}]}`

/** Keeps the valid parts of an answer. Texts that name code which the model wasn't shown are only counted. */
function checked(
  answer: JsonObject,
  shown: string,
  context: ChangeContext,
  isOther: (path: unknown) => path is string,
): Pick<Explanation, 'points' | 'connects' | 'check' | 'sources' | 'leftOut'> {
  let leftOut = 0
  const itemsOf = (list: unknown, most: number) => {
    const items = asList(list)
      .map((item) => (typeof item === 'string' ? { text: item } : asObject(item)))
      .map((item) => ({ ...item, text: trimmed(item.text) }) as Item)
      .filter(({ text }) => text !== '')
    const grounded = items.filter(({ text }) => isGrounded(text, shown))
    leftOut += items.length - grounded.length
    return grounded.slice(0, most)
  }
  const withLine = ({ text, line }: Item) => ({ text, ...(typeof line === 'number' && line > 0 && { line }) })
  return {
    points: itemsOf(answer.points, MOST.points).map(withLine),
    connects: itemsOf(answer.connects, MOST.connects).map(({ text, files }) => ({
      text,
      files: asList(files).filter(isOther),
    })),
    check: itemsOf(answer.check, MOST.check).map(withLine),
    sources: asList(answer.sources)
      .flatMap((source) => sourceCheckOut(source, context) ?? [])
      .slice(0, MOST.sources),
    leftOut,
  }
}

type Item = { text: string; line?: unknown; files?: unknown }
