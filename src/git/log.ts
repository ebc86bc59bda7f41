import { rememberText } from './memo.ts'
import { gitAsync } from './run-git.ts'

export interface LogEntry {
  /** In milliseconds. */
  committedAt: number
  subject: string
}

/** The commits that `to` has and `from` lacks, the latest first; both are full ids. None when git can't tell. */
export async function readLog(repo: string, from: string, to: string): Promise<LogEntry[]> {
  const args = ['log', '--format=%ct %s', `${from}..${to}`]
  return parseLog(await rememberText([repo, ...args], () => gitAsync(repo, args)))
}

function parseLog(text: string): LogEntry[] {
  return text
    .split('\n')
    .filter(Boolean)
    .map((line) => {
      const [, seconds, subject = ''] = /^(\d+) ?(.*)$/s.exec(line) ?? []
      return { committedAt: Number(seconds) * 1000, subject: subject.trim() }
    })
}
