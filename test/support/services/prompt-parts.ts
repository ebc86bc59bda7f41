// Parses the prompts for AI texts by their format alone.

export interface Section {
  title: string
  text: string
}

/** Returns the sections of a prompt by their headings. Diffs contain none, since their lines start with a sign. */
export function sectionsOf(prompt: string): Section[] {
  return prompt
    .split(/^#+ /m)
    .slice(1)
    .map((part) => {
      const end = part.indexOf('\n')
      return end < 0 ? { title: part, text: '' } : { title: part.slice(0, end).trim(), text: part.slice(end + 1) }
    })
}

/** Returns the changed files with the lines of their diffs. */
export const diffsOf = (prompt: string) =>
  sectionsOf(prompt)
    .filter(({ text }) => /^(?:\[H\d+\] ?\n?)?@@ /m.test(text))
    .map(({ title, text }) => ({ path: title.split(' ')[0]!, lines: text.split('\n') }))

/** Returns the areas that are marked [H<n>], with their lines. */
export function areasOf(prompt: string): { id: string; file: string; lines: string[] }[] {
  return sectionsOf(prompt).flatMap(({ title, text }) =>
    text
      .split(/^(?=\[H\d+\])/m)
      .filter((area) => /^\[H\d+\]/.test(area))
      .flatMap((area) => {
        const lines = area.split('\n')
        return [...lines[0]!.matchAll(/\[(H\d+)\]/g)].map((mark) => ({
          id: mark[1]!,
          file: title,
          lines: lines.slice(1),
        }))
      }),
  )
}

/** Returns the paths in a numbered list of files. */
export const numbered = (prompt: string): string[] =>
  [...prompt.matchAll(/^ *\d+[.):]? +([^\s`]*\w\.\w+|[^\s`]+\/[^\s`]+)(?=$|[\s:,])/gm)].map((match) => match[1]!)

/** Returns the lines that a diff adds. */
export const added = (text: string) =>
  text
    .split('\n')
    .filter((line) => line.startsWith('+'))
    .join('\n')

const KEYWORDS =
  /^(?:async|await|case|class|const|default|else|export|from|func|function|import|interface|package|return|this|type|void|while)$/

/** Returns the first word of some code that looks like an identifier. */
export function nameIn(code: string): string | undefined {
  const words = code.replace(/^- \(\d+\)\||^[+\- ] *\d+ \|/gm, '').match(/(?<![\w$])[A-Za-z_$][\w$]{3,}/g) ?? []
  return words.find((word) => !KEYWORDS.test(word))
}

/** Returns the new line number of the first line that a diff adds. */
export function firstLine(lines: readonly string[]): number | undefined {
  const head = lines.findIndex((line) => line.startsWith('@@'))
  const start = Number(/\+(\d+)/.exec(lines[head] ?? '')?.[1])
  const rows = lines.slice(head + 1)
  const before = rows.findIndex((line) => line.startsWith('+'))
  return before < 0 ? undefined : start + rows.slice(0, before).filter((line) => !line.startsWith('-')).length
}

export interface Quoted {
  kind: 'chat' | 'commit' | 'pr'
  ref?: string
  quote: string
}

/**
 * Returns quotes from the commits, the pull request and the conversation in a prompt: the last line of each, which is
 * rarely its title.
 */
export function wordsOfPeople(prompt: string): Quoted[] {
  const commits = [...prompt.matchAll(/^- ([0-9a-f]{4,40}) (.+(?:\n(?!- |#|\n#).*)*)/gm)].map(
    ([, ref, message]): Quoted => ({ kind: 'commit', ref, quote: lastLine(message!) }),
  )
  const description = sectionsOf(prompt).find(({ title }) => title === 'PR description')
  const chat = /^Person: (.+)/m.exec(prompt)?.[1]
  return [
    ...commits,
    ...(description ? [{ kind: 'pr' as const, quote: lastLine(description.text) }] : []),
    ...(chat ? [{ kind: 'chat' as const, quote: chat }] : []),
  ].filter(({ quote }) => quote.length >= 8)
}

const lastLine = (text: string) => text.trim().split('\n').at(-1)!.trim()

/** Returns an earlier response that the prompt contains, to be shortened. */
export function sentBack(prompt: string, member: string): Record<string, unknown> | undefined {
  for (const text of objectsIn(prompt)) {
    const value = parsed(text) as Record<string, unknown> | undefined
    const content = value?.[member]
    if (content && JSON.stringify(content).length > 5 && !JSON.stringify(content).includes('..."')) return value
  }
  return undefined
}

/** Returns the JSON lists of strings in a prompt. */
export const listsIn = (prompt: string): string[][] =>
  (prompt.match(/\[\s*"(?:[^"\\\n]|\\.)*"(?:\s*,\s*"(?:[^"\\\n]|\\.)*")*\s*\]/g) ?? []).map(
    (text) => (parsed(text) as string[] | undefined) ?? [],
  )

/** Yields the parts of a text that look like a JSON object. */
export function* objectsIn(text: string): Generator<string> {
  for (const { index } of text.matchAll(/\{\s*"\w+"/g)) {
    let depth = 0
    let quoted = false
    for (let at = index; at < Math.min(text.length, index + 20_000); at++) {
      const character = text[at]
      if (quoted && character === '\\') at++
      else if (character === '"') quoted = !quoted
      else if (!quoted && character === '{') depth++
      else if (!quoted && character === '}' && --depth === 0) {
        yield text.slice(index, at + 1)
        break
      }
    }
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
