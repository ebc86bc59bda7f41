import type { AgentSession } from '../../../common/records/agents.ts'
import { safeStart } from '../../base/secrets.ts'
import { reviewerWords } from '../../comments/agent-texts.ts'
import { parse } from '../kinds/lines.ts'
import { messageIn } from './line-forms.ts'
import { latestLines } from './transcript-lines.ts'
import { transcriptOf } from './transcripts.ts'

const MAX_CHAT = 8000
const MAX_MESSAGE = 1200
const NAMES: Record<string, string> = { user: 'Person', assistant: 'Agent' }
const MAY_TELL = /"role":"(user|assistant)"/

// What hooks and the agents' apps add begins like this.
const INSERTED = /^<|^#\s*AGENTS\.md/

/** The end of what the person and an agent said to each other, secrets hidden; '' when nothing of it is stored. */
export function chatOf(agent: AgentSession): string {
  const file = transcriptOf(agent)
  return file ? chatIn(latestLines(file)) : ''
}

/** The same from the conversation's lines, of which the last comes first. Reads no more of them than it needs. */
export function chatIn(latest: Iterable<string>): string {
  let chat = ''
  for (const text of latest) {
    if (!MAY_TELL.test(text)) continue
    const { role, texts = [] } = messageIn(parse(text) ?? {}) ?? {}
    const name = NAMES[String(role)]
    if (!name) continue
    const said = texts.flatMap(wordsIn)
    chat = [...said.map((words) => `${name}: ${safeStart(words, MAX_MESSAGE)}`), chat].filter(Boolean).join('\n')
    if (chat.length >= MAX_CHAT) break
  }
  return chat.slice(-MAX_CHAT)
}

/** What was said in a text of a message: of those that we sent, the reviewer's part; nothing of what programs add. */
function wordsIn(text: string): string[] {
  const words = (reviewerWords(text) ?? text).trim()
  return words && !INSERTED.test(words) ? [words] : []
}
