import { askGit } from './run-git.ts'

/**
 * Each file that differs between a revision and the working tree, with its counts of lines as git prints them; none when
 * there is no such revision.
 */
export async function readNumstat(worktree: string, revision: string): Promise<Map<string, string>> {
  return parseNumstat(await askGit(worktree, ['diff', '--numstat', '-z', '-M', revision, '--'], { allowNo: true }))
}

/** Reads what `git diff --numstat -z` prints. A renamed file stands under its new name. */
export function parseNumstat(text: string): Map<string, string> {
  const files = new Map<string, string>()
  // The names of a renamed file follow as two fields of their own, and the path behind its counts is empty.
  for (const [, counts, same, renamed] of text.matchAll(/(\S+\t\S+)\t(?:([^\0]+)|\0[^\0]+\0([^\0]+))\0/g)) {
    const path = (same ?? renamed)!
    files.set(path, `${counts}\t${path}`)
  }
  return files
}
