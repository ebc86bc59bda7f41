import { oncePer } from '../../../common/once.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { WalkPart, Walkthrough } from '../../../common/records/walkthrough.ts'
import { cachedText, storeText } from '../cache/cache.ts'
import { keyOf } from '../cache/cache-keys.ts'
import { lastOf, storeLast } from '../cache/earlier.ts'
import { contextLines } from '../prompts/change-context.ts'
import { hunksOf, type MarkedPatches, markedPatches } from '../prompts/patches.ts'
import { promptOf } from '../prompts/prompt.ts'
import type { WriteOptions } from '../prompts/write-options.ts'
import { walkedFiles } from './walked-files.ts'
import { writeWalk } from './write-walk.ts'

export interface WalkOptions extends WriteOptions {
  generate: boolean
  force?: boolean
  /** A part of the walk plan. Without it, the whole change is walked through. */
  part?: WalkPart
  onPartial?(walk: Walkthrough): void
  /** Changes the existing walkthrough, which is then stored. */
  edit?(walk: Walkthrough): Walkthrough
}

/** Without `generate`, returns the last walkthrough, marked as `stale` if the change has been edited since, or null. */
export async function walkthrough(options: WalkOptions): Promise<Walkthrough | null> {
  const { repo, worktree, settings, context, complete, generate, force, part, onPartial, edit } = options
  const shown = await diffsOf(options)
  if (shown.order.length === 0) return null
  const key = keyOf.walkthrough(settings.model, shown.raw)
  const lastKey = keyOf.lastWalkthrough(worktree, part?.title)

  // Don't wait between here and the end of an edit, or a quick second edit would overwrite the first one.
  const current = force ? undefined : cachedText(repo, key)
  if (edit) {
    const last = current ?? lastOf(options, lastKey)
    if (!last) return null
    const edited = edit(last)
    if (current) storeText(repo, key, edited)
    storeLast(options, lastKey, edited, shown.order)
    return current ? edited : { ...edited, stale: true }
  }
  if (current) return current
  if (!generate) {
    const last = lastOf(options, lastKey)
    return last ? { ...last, stale: true } : null
  }

  const said = contextLines(await context())
  const walk = await writeWalk({
    settings: { ...settings, anew: force },
    complete,
    lead: leadFor(part),
    said,
    shown,
    onPartial,
  })
  storeText(repo, key, walk)
  storeLast(options, lastKey, walk, shown.order)
  return walk
}

interface PartDiffs extends MarkedPatches {
  order: readonly string[]
}

const knownDiffs = oncePer((_: Analysis) => new Map<string, PartDiffs>())

/** Memoized by analysis and part, since the page needs the diffs on every visit. */
async function diffsOf({ worktree, analysis, part }: WalkOptions): Promise<PartDiffs> {
  const known = knownDiffs(analysis)
  const name = JSON.stringify([worktree, part?.files])
  const found = known.get(name)
  if (found) return found
  const { order, byPath } = await walkedFiles({ worktree, analysis })
  const own = part ? order.filter((path) => part.files.includes(path)) : order
  const diffs = { ...markedPatches(own, hunksOf(own.map((path) => byPath.get(path)!))), order: own }
  known.set(name, diffs)
  return diffs
}

const leadFor = (part: WalkPart | undefined): string =>
  promptOf(
    `You walk a developer through a code change, like a colleague who shows it on their screen. Write plain language. No hype, no markdown inside strings but backticks around code names.
Each changed area is marked [H<n>]. Go through the files in the order given, which is the order in which a request runs through them, and cover every area once.`,
    part && `This is one part of a larger change: ${part.title}. ${part.goal}\nOnly this part's files are shown.`,
    `intro: 1 to 2 sentences under 240 characters on what ${part ? 'this part' : 'the change'} sets out to do, and the route it takes through the code.`,
  )
