import { createHash } from 'node:crypto'
import type { WakeableKind } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { lastAsked } from '../../comments/comment-rules.ts'
import { AGENTS, wakeable } from '../kinds/agents.ts'
import type { CommandLine } from '../kinds/contract.ts'

/** Returns the command that resumes a conversation in the background. See `WakeableAgentAdapter.resume`. */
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

/** In bytes. Linux doesn't start a program with an argument of 128 KB. */
const MAX_PROMPT = 120_000

/**
 * Returns whether a prompt about these comments can be passed to a program. True for a single comment, so that the user
 * sees the error.
 */
export const fitsCommand = (promptFor: (comments: readonly Comment[]) => string) => (comments: readonly Comment[]) =>
  comments.length === 1 || Buffer.byteLength(promptFor(comments)) <= MAX_PROMPT

/** Tells the agent's hooks that the engine has started this run. The conversation continues when the program ends. */
export function agentEnvironment(): NodeJS.ProcessEnv {
  return { ...process.env, QUILLMAP_RESUME: '1' }
}

/**
 * Depends only on the comments and the time of the user's latest replies, so that the same message sent twice starts
 * one turn.
 */
export function messageId(comments: readonly Comment[]): string {
  const asked = comments.map((comment) => `${comment.id}:${lastAsked(comment)}`).join(',')
  return `quillo-${createHash('sha256').update(asked).digest('hex').slice(0, 24)}`
}
