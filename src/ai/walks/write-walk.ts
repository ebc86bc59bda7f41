import type { Walkthrough } from '../../../common/records/walkthrough.ts'
import { askJson, NotJson, objectWith } from '../models/answer.ts'
import { askModel, type Complete } from '../models/model-client.ts'
import type { ModelSettings } from '../models/model-settings.ts'
import { promptOf, section } from '../prompts/prompt.ts'
import { partialWalk } from './partial-walk.ts'
import { type ShownDiffs, shapeWalk } from './walk-answer.ts'

export interface WalkRequest {
  settings: ModelSettings
  complete?: Complete
  /** The start of the prompt: what to walk through, and for whom. */
  lead: string
  /** Prompt sections with what was said about the change. */
  said: readonly string[]
  shown: ShownDiffs
  /** Called with the walkthrough so far after each finished step. */
  onPartial?(walk: Walkthrough): void
}

/** Asks a model for a walkthrough. If the answer is cut off, its complete steps count. */
export async function writeWalk(request: WalkRequest): Promise<Walkthrough> {
  const { settings, complete = askModel, lead, said, shown, onPartial } = request
  const { model } = settings
  const prompt = promptOf(lead, RULES, ...said, section('The diffs, in order', shown.text))

  let reported = 0
  const tellPartial = (soFar: string) => {
    const partial = partialWalk(soFar)
    const finished = (partial?.steps.length ?? 0) + (partial?.intro === undefined ? 0 : 1)
    if (finished <= reported) return
    reported = finished
    onPartial?.(shapeWalk(partial, shown, { model, whole: false }))
  }
  const ask = (anew: boolean) =>
    complete({ ...settings, anew: anew || settings.anew }, prompt, model, undefined, onPartial && tellPartial)
  return shapeWalk(await askJson<unknown>(ask, readWalk), shown, { model, whole: true })
}

function readWalk(answer: string): unknown {
  try {
    return objectWith('steps')(answer)
  } catch (error) {
    const partial = error instanceof NotJson ? partialWalk(answer) : undefined
    if (!partial?.steps.length) throw error
    return partial
  }
}

const RULES = `
Steps: each covers one or a few neighbouring areas of a single file that serve one purpose, at most 4 steps per file and 24 in all. Merge small neighbouring areas.
text: 1 to 3 sentences in the present tense, under 280 characters. Say why, not only what, and tie it to the steps before. A test file is one step under 140 characters.
Put every code name (functions, types, fields, variables, constants, enum values) in backticks, and name only what is in the diffs.
Fold trivial areas (imports, formatting) into a neighbouring step.
asks: up to 2 questions of under 40 characters that a reviewer would likely ask here. Leave them out rather than being generic.
Say what the code does. Never vouch for it: don't call it safe or correct. Never say that a risk is handled; risks are listed apart.
outro: one sentence under 140 characters on how the pieces fit, never a problem or a risk; or empty.

Answer with JSON only, in this shape:
{"intro":"...","steps":[{"file":"...","hunks":["H3"],"text":"...","asks":["..."]}],"outro":"..."}`
