import type { AgentAdapter, EventName } from './contract.ts'

// Claude Code's form of hooks, which Codex has taken over.

// In seconds. The first leaves room for the hook's own waits, the second is the most that Codex permits.
const TIMEOUT = 10
const END_TIMEOUT = 3

/** While Quillo is built anew, moved or deleted, or Node.js is: each tool call of every session would show an error. */
const QUIETLY = ' 2>/dev/null || :'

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
    return { hooks: [{ type: 'command', command: `${command}${QUIETLY}`, timeout }] }
  },
  answer(event, prompt) {
    if (!prompt) return ''
    if (event === 'stop') return JSON.stringify({ decision: 'block', reason: prompt })
    const hookEventName = TAKES_CONTEXT[event]
    return hookEventName ? JSON.stringify({ hookSpecificOutput: { hookEventName, additionalContext: prompt } }) : ''
  },
} satisfies Partial<AgentAdapter['hooks']>
