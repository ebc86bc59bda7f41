import { asObject, trimmed } from '../../../common/json-values.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { WhyAnswer } from '../../../common/records/explanations.ts'
import type { Walkthrough } from '../../../common/records/walkthrough.ts'
import { cachedText, storeText } from '../cache/cache.ts'
import { keyOf } from '../cache/cache-keys.ts'
import { withoutInvented } from '../checks/grounding.ts'
import { readText } from '../files/worktree-text.ts'
import { askJson, StoryError } from '../models/answer.ts'
import { askModel } from '../models/model-client.ts'
import type { ChangeContext } from '../prompts/change-context.ts'
import { heldSecrets, patchOf, rawPatch } from '../prompts/patches.ts'
import { promptOf, section } from '../prompts/prompt.ts'
import { shownLines } from '../prompts/shown-lines.ts'
import type { WriteOptions } from '../prompts/write-options.ts'

const DIFF_CHARS = 12_000
const PR_CHARS = 3000
const COMMITS_CHARS = 2000
const AROUND = 20

export interface WhyOptions extends WriteOptions {
  file: string
  /** First and last line in the current file, numbered from 1. */
  from: number
  to: number
  /** The walkthrough of the whole change, if there is one. */
  walk?: Walkthrough
  generate: boolean
  /** Asks for one sentence about why the whole file changed. */
  brief?: boolean
}

/** Returns null if the lines are blank, or if there is no explanation and `generate` is off. */
export async function explainLines(options: WhyOptions): Promise<WhyAnswer | null> {
  const { repo, worktree, analysis, settings, file, from, to, generate, brief = false, complete = askModel } = options
  const changed = analysis.files.find(({ path }) => path === file)
  if (heldSecrets(changed ?? { path: file })) {
    const text = "Quillo doesn't send this file to AI: files like it hold secrets."
    return generate ? { text, model: '', at: Date.now() } : null
  }
  const hunks = changed?.hunks ?? []
  const text = readText(worktree, file)
  const { raw: selected, shown } = selectedLines(hunks, text.split('\n'), from, to)
  if (selected.every((line) => line.slice(1).trim() === '')) return null

  const { model } = settings
  const diff = rawPatch(hunks, file, DIFF_CHARS)
  const key = keyOf.why({ brief, model, file, from, to, diff, selected: selected.join('\n') })
  const known = cachedText(repo, key)
  if (known || !generate) return known ?? null

  const prompt = promptFor(options, await options.context(), {
    selected: shown.join('\n'),
    diff: patchOf(hunks, file, DIFF_CHARS),
    lines: text === '' ? [] : text.split('\n'),
  })
  const answer = asObject(await askJson((anew) => complete({ ...settings, personWaits: true, anew }, prompt, model)))
  const said = trimmed(answer.text)
  if (!said) throw new StoryError("Couldn't explain these lines")
  const written = { text: withoutInvented(said, `${rawPatch(hunks, file)}\n${text}`), model, at: Date.now() }
  storeText(repo, key, written)
  return written
}

/** Returns the lines from the diff, including removed ones between them, or else from the file. */
function selectedLines(hunks: readonly DiffHunk[], text: readonly string[], from: number, to: number) {
  const changed = hunks.flatMap(({ lines }) => lines)
  const isChosen = ({ newNo }: (typeof changed)[number]) => newNo !== undefined && newNo >= from && newNo <= to
  const first = changed.findIndex(isChosen)
  const [lines, start, end] =
    first < 0
      ? [text.map((line) => ` ${line}`), from - 1, to]
      : [changed.map(({ t, text }) => t + text), first, changed.findLastIndex(isChosen) + 1]
  return { raw: lines.slice(start, end), shown: shownLines(lines, start, end) }
}

function promptFor(
  { file, from, to, walk, brief }: WhyOptions,
  { prBody, commits }: ChangeContext,
  { selected, diff, lines }: { selected: string; diff: string; lines: readonly string[] },
): string {
  const notes = (walk?.steps ?? []).filter((step) => step.file === file && step.text).map((step) => `- ${step.text}`)
  return promptOf(
    'A reviewer selected lines of a change and asks why they are there. Answer like a colleague: what the lines do and why the change needs them, tied to the rest of the change.',
    brief
      ? 'text: one sentence of under 140 characters on why this file changed. Begin with "So" or "To" where that reads naturally.'
      : 'text: 1 to 4 sentences, under 400 characters in all.',
    'Write plain language, no markdown but backticks around names from the code, and only names that stand below.',
    'Answer with JSON only, in this shape:\n{"text":"..."}',
    section('What the change does', walk?.intro ?? ''),
    section('Notes on this file', notes.join('\n')),
    section('PR description', prBody.slice(0, PR_CHARS)),
    section('Commits', commits.slice(0, COMMITS_CHARS)),
    section(`Selected: ${file}, lines ${from} to ${to}`, selected),
    section('The lines above', shownLines(lines, from - 1 - AROUND, from - 1).join('\n')),
    section('The lines below', shownLines(lines, to, to + AROUND).join('\n')),
    section('The whole diff of the file', diff),
  )
}
