import { addTo } from '../../../common/group-by.ts'
import { IGNORE, isBuildScript, OUTPUT } from '../../packs/shared/project.ts'

/** A folder with more new files is the output of a build. */
const MOST_BY_HAND = 20
/** Folders with scripts that only look hand-written: reports of test coverage, and copies of Python packages. */
const COPIES = /(^|\/)(coverage|build\/lib)\//

/**
 * Returns the new files that are only counted, by folder: a build that git doesn't ignore can have thousands. In a folder
 * with tracked files or with a few new scripts, the new ones belong to the change. `all` are the paths of the worktree.
 */
export function buildOutput(
  all: readonly string[],
  untracked: readonly string[],
  read: (path: string) => string,
): Map<string, string[]> {
  const outputs = new Map<string, string[]>()
  for (const path of untracked) {
    const folder = outputFolder(path)
    if (folder && IGNORE.test(path)) addTo(outputs, folder, path)
  }
  if (outputs.size === 0) return outputs
  const isNew = new Set(untracked)
  for (const path of all) {
    const folder = outputFolder(path)
    if (folder && !isNew.has(path)) outputs.delete(folder)
  }
  const isByHand = (path: string) => !COPIES.test(path) && isBuildScript(path, () => read(path))
  for (const [folder, paths] of outputs) {
    if (paths.length <= MOST_BY_HAND && paths.some(isByHand)) outputs.delete(folder)
  }
  return outputs
}

function outputFolder(path: string): string | undefined {
  const found = OUTPUT.exec(path)
  return found ? path.slice(0, found.index + found[0].length - 1) : undefined
}
