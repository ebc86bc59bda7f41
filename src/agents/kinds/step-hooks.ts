import type { AgentAdapter, EventName } from './contract.ts'

// The hook format of Claude Code, which Codex has adopted.

// In seconds. The first is longer than the hook's own timeouts, the second is the maximum that Codex allows.
const TIMEOUT = 10
const END_TIMEOUT = 3

/**
 * Hides errors while Quillo or Node.js is missing or being updated. Otherwise, each tool call of every agent would show
 * one.
 */
const QUIETLY = ' 2>/dev/null || :'

/** The events at which a hook can add text for the model, with the agents' names for them. */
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
