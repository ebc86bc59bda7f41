import { AGENT_NAMES } from '../../../common/agent-kinds.ts'
import { MAX_FEEDBACK } from '../../../common/feedback-kinds.ts'
import type { FeedbackContext, FeedbackKind } from '../../../common/records/feedback.ts'
import { keysText, thisMachine } from '../../kit/pieces/keys.ts'
import { grouped, plural } from '../../kit/pieces/text.ts'

export const KIND_LABEL: Record<FeedbackKind, string> = {
  bug: 'Bug',
  idea: 'Idea',
  confusing: 'Confusing',
  love: 'Love it',
}

export const NOT_SENT = "Couldn't send. Your note is kept."

const COUNT_FROM = 9000

const VIEW = words({
  map: 'Map',
  browser: 'Browser',
  codebase: 'Codebase',
  settings: 'Settings',
  setup: 'Setup',
  empty: 'No change open',
})
const PANEL = words({
  flow: 'Flow tab',
  code: 'Code tab',
  usages: 'Usages tab',
  schema: 'Schema tab',
  walkthrough: 'Walkthrough',
  agent: 'Agent tab',
})
const AI = (word?: string) =>
  word === 'local' ? `On ${thisMachine()}` : words({ hosted: 'Quillo AI', off: 'Off' })(word)
const AGENT = words(AGENT_NAMES)
const OPENED = words({
  button: 'The feedback button',
  shortcut: keysText('⌥⌘F'),
  palette: keysText('⌘K'),
  menu: 'The Help menu',
  tray: 'The menu bar',
  settings: 'Settings',
})

/** Returns a function that looks up a label. It returns unknown words unchanged. */
function words(labels: Record<string, string>): (word?: string) => string {
  return (word = '') => (Object.hasOwn(labels, word) ? labels[word]! : word)
}

const joined = (...parts: (string | false | undefined)[]): string => parts.filter(Boolean).join(' · ')

export const appLabel = ({ appVersion = 'dev', channel }: FeedbackContext): string =>
  ['Quillo', appVersion, channel].filter(Boolean).join(' ')

const macOS = ({ osVersion }: FeedbackContext): string => (osVersion ? `macOS ${osVersion}` : '')

function where({ view, panel, selection }: FeedbackContext): string {
  const article = selection === 'lines' ? '' : /^[aeiou]/i.test(selection ?? '') ? 'an ' : 'a '
  return joined(VIEW(view), PANEL(panel), selection && `${article}${selection} selected`)
}

const fileCount = ({ changeFiles }: FeedbackContext): string =>
  changeFiles === undefined ? '' : plural(changeFiles, 'file')

/** Summarizes the context in one line. */
export function contextLine(context: FeedbackContext): string {
  const panel = PANEL(context.panel).replace(/ tab$/, '').toLowerCase()
  return joined(appLabel(context), macOS(context), VIEW(context.view).toLowerCase(), panel, fileCount(context))
}

/** Lists everything that is sent with the note, and what never is. */
export function contextRows(context: FeedbackContext, email = ''): [name: string, value: string][] {
  const { arch, windowW, windowH, theme, analysis, agent, agentState, ai, aiModel, openedFrom } = context
  const rows: [string, string][] = [
    ['App', joined(appLabel(context), arch, macOS(context))],
    ['Window', joined(windowW && windowH ? `${windowW}×${windowH}` : '', theme)],
    ['Where', where(context)],
    ['Change', joined(fileCount(context), analysis && `analysis ${analysis}`)],
    ['Agent', joined(AGENT(agent), agentState)],
    ['AI', joined(AI(ai), aiModel)],
    ['Opened from', OPENED(openedFrom)],
    ['From', email],
  ]
  return [...rows.filter(([, value]) => value), ['Not sent', 'Repo, branch, file names, code, comments, logs']]
}

/** Returns an empty string unless the note is close to its maximum length, or was cut. */
export function counter(length: number, wasCut: boolean): string {
  if (length < COUNT_FROM && !wasCut) return ''
  return `${grouped(length)} / ${grouped(MAX_FEEDBACK)}${wasCut ? ' · the rest was cut' : ''}`
}

/** Returns the note and its context as the text of an email. */
export function mailText(text: string, context: FeedbackContext): string {
  const rows = contextRows(context).filter(([name]) => name !== 'Not sent')
  return [text.trim(), '', ...rows.map(([name, value]) => `${name}: ${value}`)].join('\n')
}
