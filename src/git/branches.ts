import { gitAsync } from './run-git.ts'

/** The commit of every local branch and of every branch of origin, by full ref; none when git can't tell. */
export async function readBranches(repo: string): Promise<Map<string, string>> {
  return parseBranches(
    await gitAsync(repo, ['for-each-ref', '--format=%(objectname) %(refname)', 'refs/heads', 'refs/remotes/origin']),
  )
}

/** Reads lines of a commit id, a blank and a full ref. */
export function parseBranches(text: string): Map<string, string> {
  const lines = text.split('\n').filter(Boolean)
  return new Map(
    lines.map((line) => {
      const at = line.indexOf(' ')
      return [line.slice(at + 1), line.slice(0, at)]
    }),
  )
}
