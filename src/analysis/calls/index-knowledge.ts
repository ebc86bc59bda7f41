import { languageOf } from '../../packs/registry.ts'
import { type Run, textIdentity } from '../reading/run.ts'
import { wordsIn } from '../reading/words.ts'

/** Enough for a few worktrees whose changes are analyzed alternately. */
const MOST_INDEXES = 3

/**
 * Returns a function that returns the same object as long as the indexes of a language contain the same about the names
 * in a file, so that a new function only matters for the files that contain its name.
 */
export function createKnowledge(): (run: Pick<Run, 'known'>, path: string, index: object) => object {
  /** By text: the index that was last compared. */
  const last = new WeakMap<object, { index: WeakRef<object>; knowledge: object }>()
  /** Keeps these indexes in memory until the next ones have been compared with them. */
  const latest: object[] = []
  return ({ known }, path, index) => {
    const text = known(path, textIdentity)
    const before = last.get(text)
    const compared = before?.index.deref()
    if (before && compared === index) return before.knowledge
    if (!latest.includes(index)) latest.push(index)
    if (latest.length > MOST_INDEXES) latest.shift()
    const changed = compared && languageOf(path).changedWords?.(compared, index)
    const words = changed && changed.length > 0 ? known(path, wordsIn) : ''
    const isSame = changed && !changed.some((word) => words.includes(` ${word} `))
    const knowledge = before && isSame ? before.knowledge : {}
    last.set(text, { index: new WeakRef(index), knowledge })
    return knowledge
  }
}
