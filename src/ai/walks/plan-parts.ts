import { groupBy } from '../../../common/group-by.ts'
import { asList, asObject, asObjects, trimmed } from '../../../common/json-values.ts'
import type { WalkPart, WalkPlan } from '../../../common/records/walkthrough.ts'

/** Target size of a part. Only parts with more than `PART_FILES_MAX` files are split. */
export const PART_FILES = 20
const PART_FILES_MAX = 24
const TITLE_CHARS = 60
const GOAL_CHARS = 140

/** The answer refers to files by their number in the list, from 1. Each file ends up in exactly one part. */
export function readParts(answer: unknown, files: readonly string[]): WalkPart[] {
  const { parts } = asObject(answer)
  const placed = new Set<string>()
  const kept: WalkPart[] = []
  for (const { title, goal, files: numbers } of asObjects(parts)) {
    const named = asList(numbers).map((number) => files[placeOf(number)])
    const own = [...new Set(named)].filter((file) => file !== undefined && !placed.has(file)) as string[]
    const name = trimmed(title).slice(0, TITLE_CHARS)
    if (name === '' || own.length === 0) continue
    for (const file of own) placed.add(file)
    kept.push({ title: name, goal: trimmed(goal).slice(0, GOAL_CHARS), files: own })
  }
  if (kept.length === 0) return partsByFolder(files)
  const leftOut = files.filter((file) => !placed.has(file))
  return withOwnTitles(splitLargeParts(placeFiles(kept, leftOut)))
}

/** Adds each file to the part with the closest folder. */
export function placeFiles(parts: readonly WalkPart[], files: readonly string[]): WalkPart[] {
  const filled = parts.map((part) => ({ ...part, files: [...part.files] }))
  for (const file of files) {
    const nearness = filled.map((part) => Math.max(...part.files.map((other) => sharedFolders(file, other))))
    filled[nearness.indexOf(Math.max(...nearness))]?.files.push(file)
  }
  return filled
}

const foldersOf = (path: string) => path.split('/').slice(0, -1)

function sharedFolders(one: string, other: string): number {
  const [a, b] = [foldersOf(one), foldersOf(other)]
  const differs = a.findIndex((folder, at) => folder !== b[at])
  return differs < 0 ? a.length : differs
}

function partsByFolder(files: readonly string[]): WalkPart[] {
  const groups = groupBy(files, (file) => foldersOf(file).slice(0, 3).join('/') || 'Top level')
  return splitLargeParts([...groups].map(([title, own]) => ({ title, goal: '', files: own })))
}

export function splitLargeParts(parts: readonly WalkPart[]): WalkPart[] {
  return parts.flatMap((part) => {
    const { title, files } = part
    if (files.length <= PART_FILES_MAX) return [part]
    const sorted = [...files].sort()
    const size = Math.ceil(sorted.length / Math.ceil(sorted.length / PART_FILES))
    return Array.from({ length: Math.ceil(sorted.length / size) }, (_, at) => ({
      ...part,
      title: `${title}, part ${at + 1}`,
      files: sorted.slice(at * size, (at + 1) * size),
    }))
  })
}

/** Makes titles unique, since texts about a part are stored by its title. */
function withOwnTitles(parts: readonly WalkPart[]): WalkPart[] {
  const taken = new Set<string>()
  return parts.map((part) => {
    let { title } = part
    for (let number = 2; taken.has(title); number++) title = `${part.title} ${number}`
    taken.add(title)
    return { ...part, title }
  })
}

/** Updates the plan to the current files. Returns undefined if so many are new that the change must be split again. */
export function refreshPlan(
  plan: WalkPlan,
  files: readonly string[],
  smallEdits: readonly string[],
): WalkPlan | undefined {
  const planned = new Set(plan.parts.flatMap((part) => part.files))
  const added = files.filter((file) => !planned.has(file))
  if (added.length * 3 > files.length) return undefined
  const still = new Set(files)
  const parts = plan.parts
    .map((part) => ({ ...part, files: part.files.filter((file) => still.has(file)) }))
    .filter((part) => part.files.length > 0)
  if (parts.length === 0) return undefined
  return { ...plan, parts: placeFiles(parts, added), smallEdits: [...smallEdits] }
}

const placeOf = (number: unknown): number => (/^\d+$/.test(String(number)) ? Number(number) - 1 : -1)
