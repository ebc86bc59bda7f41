import type { WalkPlan } from '../../../common/records/walkthrough.ts'
import { keyOf } from '../cache/cache-keys.ts'
import { lastOf, storeLast } from '../cache/earlier.ts'
import { askJson } from '../models/answer.ts'
import { askModel } from '../models/model-client.ts'
import { contextLines } from '../prompts/change-context.ts'
import { hunksOf } from '../prompts/patches.ts'
import { promptOf, section } from '../prompts/prompt.ts'
import type { WriteOptions } from '../prompts/write-options.ts'
import { PART_FILES, readParts, refreshPlan } from './plan-parts.ts'
import { WALKED, type WalkedFiles, walkedFiles } from './walked-files.ts'

/** A change with more files is split into several walkthroughs. */
const WALK_PARTS_OVER = 30
const PLAN_BUDGET = 60_000
const NAMES_CHARS = 120

export interface PlanOptions extends WriteOptions {
  generate: boolean
  force?: boolean
}

/** Returns "small" if one walkthrough is enough, and null if there is no plan and `generate` is off. */
export async function walkPlan(options: PlanOptions): Promise<WalkPlan | 'small' | null> {
  const { worktree, settings, context, generate, force = false, complete = askModel } = options
  const walked = await walkedFiles(options)
  const isSmall = (path: string) => WALKED[walked.kinds.get(path)!] === 'small edit'
  const files = walked.order.filter((path) => !isSmall(path))
  if (files.length <= WALK_PARTS_OVER) return 'small'

  const smallEdits = walked.order.filter(isSmall)
  const key = keyOf.walkPlan(settings.model, worktree)
  const last = force ? undefined : lastOf(options, key, true)
  const refreshed = last && refreshPlan(last, files, smallEdits)
  if (refreshed || !generate) return refreshed ?? null

  const prompt = promptOf(
    rulesFor(files.length),
    ...contextLines(await context()),
    section('Changed files', listFiles(files, walked)),
  )
  const answer = await askJson((anew) => complete({ ...settings, anew: anew || force }, prompt, settings.model))
  const plan = { parts: readParts(answer, files), smallEdits, model: settings.model, at: Date.now() }
  storeLast(options, key, plan, files)
  return plan
}

/** Lists the files with their numbers, and with the names of the code around their changes while there is space. */
function listFiles(files: readonly string[], { byPath, kinds }: WalkedFiles): string {
  const hunks = hunksOf([...byPath.values()])
  let left = PLAN_BUDGET
  return files
    .map((path, at) => {
      const line = `${at + 1}. ${path}${kinds.get(path) === 'test' ? ' (test)' : ''}`
      const around = hunks.get(path)!.map(({ header }) => header.replace(/^@@.*?@@ ?/, '').trim())
      const names = [...new Set(around)].filter(Boolean).slice(0, 3).join(', ').slice(0, NAMES_CHARS)
      const full = names && left > 0 ? `${line} - ${names}` : line
      left -= full.length
      return full
    })
    .join('\n')
}

const rulesFor = (
  files: number,
) => `You split a very large code change into separate walkthroughs, which a reviewer takes one at a time.
Write plain language. No hype, no markdown.

Each part is one behaviour that a reviewer can follow from end to end, across layers: a migration, its API, the screen that uses it and their tests belong together. No part is made of one layer or one type of file, and every title names something that the product does, not code.
Aim for about ${Math.ceil(files / PART_FILES)} parts of at most ${PART_FILES} files. Every file is in exactly one part. Order the parts so that each makes sense after those before it.
title: 2 to 5 words on what the part does.
goal: one sentence under 110 characters on what it does and why.

Answer with JSON only, in this shape, where files are numbers of the list:
{"parts":[{"title":"...","goal":"...","files":[1,2]}]}`
