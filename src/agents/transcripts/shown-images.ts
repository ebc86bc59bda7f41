import { objectIn } from '../../../common/json-values.ts'
import { IMAGE_TYPES, VIDEO_TYPES } from '../../comments/attachments.ts'
import { namedFile } from '../../comments/named-files.ts'
import { timeOf } from '../kinds/lines.ts'
import { messageIn } from './line-forms.ts'

/** The images and videos in a message of an agent. */
export interface ShownItem {
  /** The rest of the message. */
  text: string
  /** Each is the path of a file, followed by "::" and the caption if there is one. */
  paths: string[]
  at: string
}

const MAX_WORDS = 600
const MAX_PATHS = 8

const ENDING = `\\.(?:${[...IMAGE_TYPES, ...VIDEO_TYPES].join('|')})`
const LINK = new RegExp(`!?\\[([^\\]]*)\\]\\(<?([^)>\\s]+${ENDING})>?\\)`, 'gi')
const PATH = new RegExp(`(?<=^|[\\s\`])[~/][^\\s\`)]*${ENDING}(?=$|[\\s\`)])`, 'gi')
const MAY_SHOW = new RegExp(ENDING, 'i')

/** Returns what an agent has shown after `since` (ISO 8601). */
export function shownImages(lines: Iterable<string>, since: string): ShownItem[] {
  const shown: ShownItem[] = []
  for (const text of lines) {
    if (!text.includes('"assistant"') || !MAY_SHOW.test(text)) continue
    const line = objectIn(text)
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

/** Returns the files that a text shows, as links or plain paths. */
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

/** Removes the links and paths from a text, and the punctuation that separated them. */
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
