import { objectIn } from '../../../common/json-values.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { safeStart } from '../../base/secrets.ts'
import { reviewerWords } from '../../comments/agent-texts.ts'
import { messageIn } from './line-forms.ts'
import { latestLines } from './transcript-lines.ts'
import { transcriptOf } from './transcripts.ts'

const MAX_CHAT = 8000
const MAX_MESSAGE = 1200
const NAMES: Record<string, string> = { user: 'Person', assistant: 'Agent' }
const MAY_TELL = /"role":"(user|assistant)"/

// The start of texts that hooks and the agents' apps add.
const INSERTED = /^<|^#\s*AGENTS\.md/

/** Returns the end of the conversation between user and agent, with secrets hidden. '' if it isn't stored. */
export function chatOf(agent: AgentSession): string {
  const file = transcriptOf(agent)
  return file ? chatIn(latestLines(file)) : ''
}

/** Does the same for the lines of a conversation, latest first. Reads only as many as necessary. */
export function chatIn(latest: Iterable<string>): string {
  let chat = ''
  for (const text of latest) {
    if (!MAY_TELL.test(text)) continue
    const { role, texts = [] } = messageIn(objectIn(text)) ?? {}
    const name = NAMES[String(role)]
    if (!name) continue
    const said = texts.flatMap(wordsIn)
    chat = [...said.map((words) => `${name}: ${safeStart(words, MAX_MESSAGE)}`), chat].filter(Boolean).join('\n')
    if (chat.length >= MAX_CHAT) break
  }
  return chat.slice(-MAX_CHAT)
}

/**
 * Returns only what the user or the agent has written, without our instructions and without texts added by programs.
 */
function wordsIn(text: string): string[] {
  const words = (reviewerWords(text) ?? text).trim()
  return words && !INSERTED.test(words) ? [words] : []
}
