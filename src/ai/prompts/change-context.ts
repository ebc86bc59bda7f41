import { asText, objectIn } from '../../../common/json-values.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { PrInfo } from '../../../common/records/work.ts'
import { chatOf } from '../../agents/transcripts/chat.ts'
import { safeStart } from '../../base/secrets.ts'
import { readMessages, readTouched } from '../../git/history/log.ts'
import { askGh } from '../../work/bases/gh.ts'
import { section } from './prompt.ts'

/**
 * The context of a change: its commits, its pull request and the conversations about it. Secrets are hidden. Missing
 * and unreadable parts are empty.
 */
export interface ChangeContext {
  /** Commit messages, newest first. */
  commits: string
  /** Title and description of the pull request. */
  prBody: string
  /** Messages of the user and the agents. */
  chat: string
  /** Paths of the files that each commit changed, by its short id. */
  touched: Map<string, string[]>
}

const MAX_TEXT = 6000
const MAX_CHATS = 2
const GH_TIMEOUT_MS = 20_000

/** `base` is a commit or "HEAD". Never rejects. */
export async function contextFor(
  worktree: string,
  base: string,
  agents: readonly AgentSession[],
  pr?: Pick<PrInfo, 'number' | 'title'> | null,
): Promise<ChangeContext> {
  const hasCommits = base !== 'HEAD'
  const [commits, touched, description] = await Promise.all([
    hasCommits ? readMessages(worktree, base) : '',
    hasCommits ? readTouched(worktree, base) : new Map<string, string[]>(),
    pr ? descriptionOf(worktree, pr.number) : '',
  ])
  return {
    commits: shorten(commits),
    prBody: pr ? shorten(`${pr.title}\n\n${description}`) : '',
    chat: agents.slice(0, MAX_CHATS).map(chatOf).filter(Boolean).join('\n\n'),
    touched,
  }
}

export function contextLines({ prBody, commits, chat }: ChangeContext): string[] {
  return [
    section('PR description', prBody),
    section('Commits', commits),
    section('Conversation with the coding agent', chat),
  ]
}

async function descriptionOf(worktree: string, pr: number): Promise<string> {
  const answer = await askGh(worktree, ['pr', 'view', String(pr), '--json', 'body'], GH_TIMEOUT_MS)
  return asText(objectIn(answer).body)
}

function shorten(text: string): string {
  return safeStart(text.trim(), MAX_TEXT)
}
