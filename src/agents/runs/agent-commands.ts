import { createHash } from 'node:crypto'
import type { WakeableKind } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { lastAsked } from '../../comments/comment-rules.ts'
import { AGENTS, wakeable } from '../kinds/agents.ts'
import type { CommandLine } from '../kinds/contract.ts'

/** Goes on with a conversation in the background. One that works elsewhere now may write to this worktree too. */
export function resumeCommand(
  target: AgentSession,
  prompt: string,
  worktree: string,
  isPlanning?: boolean,
): CommandLine {
  const { program, resume } = wakeable(target)
  return { program, args: resume(target, prompt, worktree, isPlanning) }
}

export function newConversationCommand(kind: WakeableKind, prompt: string): CommandLine {
  const { program, start } = AGENTS[kind]
  return { program, args: start(prompt) }
}

/** Tells the hooks of an agent that we run ourselves that its conversation goes on when the program ends. */
export function agentEnvironment(): NodeJS.ProcessEnv {
  return { ...process.env, QUILLMAP_RESUME: '1' }
}

/** Follows from the comments and how they are asked alone, so that the same message sent twice starts one turn. */
export function messageId(comments: readonly Comment[]): string {
  const asked = comments.map((comment) => `${comment.id}:${lastAsked(comment)}`).join(',')
  return `quillo-${createHash('sha256').update(asked).digest('hex').slice(0, 24)}`
}
