import {
  added,
  areasOf,
  diffsOf,
  firstLine,
  listsIn,
  nameIn,
  numbered,
  objectsIn,
  type Quoted,
  type Section,
  sectionsOf,
  sentBack,
  wordsOfPeople,
} from './prompt-parts.ts'

// Creates plausible responses of a model from nothing but the prompt: its paths, marks, numbered lines and quotes. So
// text that wasn't sent can't appear in a response.

/**
 * The members that identify the shape of a response. The first one is also the first in the response. A shape with one
 * member has no others.
 */
const SHAPES = {
  test: ['ok'],
  why: ['text'],
  impacts: ['files', 'path', 'text'],
  files: ['files', 'path', 'role', 'change', 'why'],
  summary: ['summary', 'why', 'bullets'],
  explanation: ['points', 'connects', 'check', 'sources'],
  plan: ['parts', 'title', 'goal', 'files'],
  walk: ['intro', 'steps', 'outro'],
  risks: ['risks', 'tier', 'kind', 'areas', 'cite'],
  verdicts: ['verdicts', 'verdict', 'because_cite'],
} as const

export type AnswerShape = keyof typeof SHAPES

/** Returns the shape that a prompt requests, identified by its members alone, or undefined if it is unknown. */
export function shapeIn(prompt: string): AnswerShape | undefined {
  let best: AnswerShape | undefined
  for (const text of objectsIn(prompt)) {
    const members = [...text.matchAll(/[{,]\s*"(\w+)"/g)].map((match) => match[1]!)
    for (const [shape, wanted] of Object.entries(SHAPES) as [AnswerShape, readonly string[]][]) {
      const fits = members[0] === wanted[0] && wanted.every((name) => members.includes(name))
      if (!fits || (wanted.length === 1 && members.length > 1)) continue
      // A diff in the prompt may contain JSON objects too, but those with fewer members.
      if (!best || wanted.length > SHAPES[best].length) best = shape
    }
  }
  return best
}

/** Returns the response to a prompt of this shape, before it is converted to JSON. */
export const answerTo = (prompt: string, shape: AnswerShape): object => ANSWERS[shape](prompt)

const ANSWERS: Record<AnswerShape, (prompt: string) => object> = {
  test: () => ({ ok: true }),

  why(prompt) {
    const name = nameIn(added(prompt)) ?? nameIn(prompt)
    return { text: name ? `The change needs \`${name}\` here.` : 'The change needs these lines.' }
  },

  impacts: (prompt) => ({
    files: sectionsOf(prompt)
      .filter(({ title }) => /^\S+\.\w+$/.test(title))
      .map(({ title: path, text }) => {
        const name = /`([\w$]+)/.exec(text)?.[1] ?? nameIn(text)
        return { path, text: name ? `\`${name}\` now behaves differently for it.` : '' }
      }),
  }),

  files(prompt) {
    const long = sentBack(prompt, 'files')?.files as Record<string, string>[] | undefined
    if (long) return { files: long.map((file) => shortened(file, ['role', 'change', 'why'])) }
    const sections = sectionsOf(prompt)
    const paths = listsIn(prompt).find((list) =>
      list.every((path) => sections.some(({ title }) => title.includes(path))),
    )
    return { files: (paths ?? []).map((path) => fileLine(path, paths!, sections, prompt)) }
  },

  summary(prompt) {
    const files = numbered(prompt)
    const long = files.length === 0 && sentBack(prompt, 'summary')
    if (long) return shortened(long, ['summary', 'why'])
    const facts = [...prompt.matchAll(/^\W*(?:Access|Removed): [^`\n]*`([^`]+)`/gm)].map((match) => match[1]!)
    const [source] = wordsOfPeople(prompt)
    return {
      summary: `People get what ${files.length} changed ${files.length === 1 ? 'file does' : 'files do'}`,
      ...reasonFrom(source),
      bullets: facts.slice(0, 3).map((name) => ({ text: `Changes what \`${name}\` did`, files: files.slice(0, 2) })),
    }
  },

  explanation(prompt) {
    const changed = diffsOf(prompt)
    return {
      points: changed.slice(0, 6).map(({ path, lines }) => ({ text: changeOf(lines, path), line: firstLine(lines) })),
      connects: changed.length > 1 ? [{ text: 'These belong together', files: changed.map(({ path }) => path) }] : [],
      check: [],
      sources: wordsOfPeople(prompt).slice(0, 3),
    }
  },

  plan(prompt) {
    const folders = new Map<string, number[]>()
    for (const [at, path] of numbered(prompt).entries()) {
      const folder = path.split('/').slice(0, -1).join(' ') || 'Top level'
      folders.set(folder, [...(folders.get(folder) ?? []), at + 1])
    }
    return { parts: [...folders].map(([title, files]) => ({ title, goal: `Changes ${title}`, files })) }
  },

  walk(prompt) {
    const areas = areasOf(prompt)
    const files = [...new Set(areas.map(({ file }) => file))]
    return {
      intro: `The change goes through ${files.length} ${files.length === 1 ? 'file' : 'files'}.`,
      steps: files.map((file) => {
        const own = areas.filter((area) => area.file === file)
        return {
          file,
          hunks: own.map(({ id }) => id),
          text: `${changeOf(
            own.flatMap(({ lines }) => lines),
            file,
          )}.`,
        }
      }),
      outro: 'That is how the pieces fit.',
    }
  },

  /**
   * Reports a removed permission check as a security risk, a removed condition as worth a check, and a caller of
   * changed code as broken.
   */
  risks(prompt) {
    const areas = areasOf(prompt)
    const risks = areas.flatMap(({ id, file, lines }) => {
      const gone = lines.find((line) =>
        /^- \(\d+\)\|.*\b(?:authori[sz]e|require|can[A-Z]|isAdmin|permission)/.test(line),
      )
      const removed = lines.find((line) => /^- \(\d+\)\| *if\b/.test(line))
      const line = gone ?? removed
      if (!line) return []
      return {
        tier: gone ? 'must' : 'check',
        kind: gone ? 'security' : 'behavior',
        headline: gone ? 'Anyone gets past this check' : 'A condition reads otherwise',
        text: `When \`${nameIn(line)}\` would have refused, ${file} now goes on.`,
        areas: [id],
        cite: [`${file}:${/\(\d+\)/.exec(line)![0]}`],
      }
    })
    // The first line of a caller says what it uses and how that has changed. The numbered line that contains the name
    // is the evidence.
    for (const [, name, file, body] of prompt.matchAll(
      /^\[C\d+\] (?:still )?uses `([^`]+)`.* · (.+):\d+-\d+\n((?: *\d+ {2}.*\n?)+)/gm,
    )) {
      const line = new RegExp(`^ *(\\d+) {2}.*${name!.replace(/\W/g, '\\$&')}`, 'm').exec(body!)?.[1]
      if (!line || !areas[0]) continue
      const text = `When ${file} calls \`${name}\`, it fails.`
      risks.push({
        tier: 'must',
        kind: 'breaks',
        headline: 'A caller fails',
        text,
        areas: [areas[0].id],
        cite: [`${file}:${line}`],
      })
    }
    return { risks: risks.slice(0, 5) }
  },

  verdicts: (prompt) => ({
    verdicts: [
      ...prompt.matchAll(
        /^(\d+)\. \[(\w+), proposed (\w+)\] ([^:\n]+): (.*?)(?: \(verify: (.*?)\))? · cites (.*?) · in /gm,
      ),
    ].map(([, id, kind, tier, headline, text, verify, cites]) => ({
      id: Number(id),
      verdict: 'real',
      because: 'The cited line shows it',
      because_cite: '',
      tier,
      kind,
      headline,
      text,
      verify,
      cite: cites === 'nothing' ? [] : cites!.split(', '),
    })),
  }),
}

function changeOf(lines: readonly string[], path: string): string {
  const name = nameIn(added(lines.join('\n')))
  if (name) return `Adds \`${name}\``
  const gone = nameIn(lines.filter((line) => line.startsWith('-')).join('\n'))
  return gone ? `Removes \`${gone}\`` : `Changes ${path.slice(path.lastIndexOf('/') + 1)}`
}

const reasonFrom = (source: Quoted | undefined) => ({
  why: source ? clip(source.quote, 80) : '',
  source_kind: source?.kind ?? '',
  source_ref: source?.ref ?? '',
  quote: source?.quote ?? '',
})

function fileLine(path: string, batch: readonly string[], sections: readonly Section[], prompt: string) {
  const own = sections.find(({ title }) => title.includes(path))!
  const lines = own.text.split('\n')
  const folder = path.split('/').at(-2)
  const line = {
    path,
    role: clip(folder ? `Part of ${folder}` : 'Part of the project', 40),
    change: changeOf(lines, path),
  }
  // The section's title contains the commits that changed the file.
  const commit = wordsOfPeople(prompt).find(({ ref }) => ref && own.title.replace(path, '').includes(ref))
  if (commit) return { ...line, link: '', ...reasonFrom(commit) }
  const name = nameIn(added(own.text))
  const link =
    name &&
    batch.find(
      (other) => other !== path && sections.some(({ title, text }) => title.includes(other) && text.includes(name)),
    )
  return { ...line, link: link ?? '', ...reasonFrom(undefined), why: link ? `Brings \`${name}\` to its callers` : '' }
}

const shortened = (texts: Record<string, unknown>, members: readonly string[]) => ({
  ...texts,
  ...Object.fromEntries(members.map((name) => [name, clip(String(texts[name] ?? ''), 40)])),
})

const clip = (text: string, length: number) =>
  text.length <= length ? text : text.slice(0, length).replace(/\s+\S*$/, '')
