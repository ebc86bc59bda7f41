import { IMAGE_TYPES, VIDEO_TYPES } from '../../comments/attachments.ts'
import { namedFile } from '../../comments/named-files.ts'
import { parse, timeOf } from '../kinds/lines.ts'
import { messageIn } from './line-forms.ts'

/** Pictures and recordings that an agent showed in one message. */
export interface ShownItem {
  /** The words around them. */
  text: string
  /** Each the path of a file, with its caption behind "::" where it has one. */
  paths: string[]
  at: string
}

const MAX_WORDS = 600
const MAX_PATHS = 8

const ENDING = `\\.(?:${[...IMAGE_TYPES, ...VIDEO_TYPES].join('|')})`
const LINK = new RegExp(`!?\\[([^\\]]*)\\]\\(<?([^)>\\s]+${ENDING})>?\\)`, 'gi')
const PATH = new RegExp(`(?<=^|[\\s\`])[~/][^\\s\`)]*${ENDING}(?=$|[\\s\`)])`, 'gi')
const MAY_SHOW = new RegExp(ENDING, 'i')

/** What an agent showed in these lines after `since` (ISO 8601). */
export function shownImages(lines: Iterable<string>, since: string): ShownItem[] {
  const shown: ShownItem[] = []
  for (const text of lines) {
    if (!text.includes('"assistant"') || !MAY_SHOW.test(text)) continue
    const line = parse(text) ?? {}
    const at = timeOf(line)
    const message = messageIn(line)
    if (!at || at <= since || message?.role !== 'assistant') continue
    for (const said of message.texts) {
      const paths = pathsIn(said)
      if (paths.length > 0) shown.push({ text: wordsOf(said), paths, at })
    }
  }
  return shown
}

/** The files that a text shows, as agents do it: in links, or by their mere path. */
function pathsIn(text: string): string[] {
  const named = [
    ...[...text.matchAll(LINK)].map(([, caption = '', path = '']) => ({ path, caption })),
    ...[...text.replace(LINK, '').matchAll(PATH)].map(([path]) => ({ path, caption: '' })),
  ]
  const captions = new Map<string, string>()
  for (const { path, caption } of named) {
    const file = namedFile(path)
    if (file && !captions.has(file)) captions.set(file, caption)
  }
  return [...captions].slice(0, MAX_PATHS).map(([file, caption]) => (caption ? `${file}::${caption}` : file))
}

/** The text without what it shows, and without what only held that together. */
function wordsOf(text: string): string {
  return text
    .replace(LINK, '')
    .replace(PATH, '')
    .replace(/\*\*(.+?)\*\*/g, '$1')
    .replace(/`\s*`/g, '')
    .replace(/^[ \t·|,-]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
    .slice(0, MAX_WORDS)
}
