import type { Agent, EventName } from './contract.ts'

// Claude Code's form of hooks, which Codex has taken over.

// In seconds. The first leaves room for the hook's own waits, the second is the most that Codex permits.
const TIMEOUT = 10
const END_TIMEOUT = 3

/** The hooks that may add to what the agent knows, by the agents' names for them. */
const TAKES_CONTEXT: Partial<Record<EventName, string>> = { prompt: 'UserPromptSubmit', edit: 'PostToolUse' }

export const stepHooks = {
  events: {
    SessionStart: 'start',
    UserPromptSubmit: 'prompt',
    PostToolUse: 'edit',
    Stop: 'stop',
    SessionEnd: 'end',
  },
  entry(command, event) {
    const timeout = event === 'end' ? END_TIMEOUT : TIMEOUT
    return { hooks: [{ type: 'command', command, timeout }] }
  },
  answer(event, prompt) {
    if (!prompt) return ''
    if (event === 'stop') return JSON.stringify({ decision: 'block', reason: prompt })
    const hookEventName = TAKES_CONTEXT[event]
    return hookEventName ? JSON.stringify({ hookSpecificOutput: { hookEventName, additionalContext: prompt } }) : ''
  },
} satisfies Partial<Agent['hooks']>
