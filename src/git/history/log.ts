import { git } from '../run/run-git.ts'

/** A line such as "Co-authored-by: Ada <ada@example.com>", which explains nothing about the commit. */
const CREDIT = /^[A-Z][A-Za-z-]*-by: .*\n?/gm

/** Returns the latest commit first: "- ", the short id and the subject, then the body without credits. */
export async function readMessages(repo: string, base: string): Promise<string> {
  const text = await git(repo, ['log', '--format=- %h %s%n%b', `${base}..HEAD`, '--'], { onFailure: 'empty' })
  return text.replace(CREDIT, '')
}

/** Returns the files by short commit id. */
export async function readTouched(repo: string, base: string): Promise<Map<string, string[]>> {
  return parseTouched(
    await git(repo, ['log', '-z', '--format=%x00%h', '--name-only', `${base}..HEAD`, '--'], { onFailure: 'empty' }),
  )
}

/** Each entry begins with an empty field, and a line feed separates its id from its files. */
export function parseTouched(text: string): Map<string, string[]> {
  const entries = `\0${text}`.split('\0\0').slice(1)
  return new Map(
    entries.map((entry) => {
      const [id = '', ...files] = entry.replace('\0\n', '\0').split('\0')
      return [id, files.filter((file) => file !== '')]
    }),
  )
}
