import { readFileSync } from 'node:fs'

const folder = new URL('../applications/', import.meta.url)

/** Returns a file of `test/applications/`. */
export const applicationText = (name: string): string => readFileSync(new URL(name, folder), 'utf8')

/** Returns the files of such an application by path, before its change ("-") or after it ("+"). */
export function filesOf(text: string, side: '-' | '+'): Record<string, string> {
  const files = text.split(/^=== /m).slice(1)
  return Object.fromEntries(
    files.map((file) => {
      const [path = '', ...lines] = file.split('\n')
      const kept = lines.filter((line) => !/^[-+]/.test(line) || line.startsWith(side))
      return [path, kept.map((line) => (line.startsWith(side) ? line.slice(1) : line)).join('\n')]
    }),
  )
}
