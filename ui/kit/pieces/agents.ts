import type { AgentKind } from '../../../common/records/agents.ts'
import type { Html } from '../markup/html.ts'
import { icons } from './icons.ts'

interface AgentLook {
  logo: Html
  hooksFile: string
  browserTip: string
}

export const AGENT_LOOKS: Record<AgentKind, AgentLook> = {
  claude: {
    logo: icons.agentClaude,
    hooksFile: '~/.claude/settings.json',
    browserTip: 'Adds the quillmap-browser MCP server with claude mcp add',
  },
  cursor: {
    logo: icons.agentCursor,
    hooksFile: '~/.cursor/hooks.json',
    browserTip: 'Adds the quillmap-browser MCP server to ~/.cursor/mcp.json',
  },
  codex: {
    logo: icons.agentCodex,
    hooksFile: '~/.codex/hooks.json',
    browserTip: 'Adds the quillmap-browser MCP server to ~/.codex/config.toml',
  },
}

/** Returns the logo of the agent that a name contains. */
export function agentLogo(name: string): Html | undefined {
  const known = name.toLowerCase()
  return Object.entries(AGENT_LOOKS).find(([kind]) => known.includes(kind))?.[1].logo
}
