import type { AgentKind } from './agents.ts'
import type { EditorChoice, LocalModel } from './settings.ts'

/** The reply of `/api/setup`: projects, agents and settings. */
export interface SetupInfo {
  repos: SetupRepo[]
  /** All supported agents, in the order of `AGENT_KINDS`. */
  agents: SetupAgent[]
  /** The models of the hosted AI, or those used with the user's own key. Null if there is neither. */
  hosted: { model: string; fileModel: string } | null
  /**
   * The environment variable with the user's own key, which takes precedence over the hosted AI, and the service that
   * it is for.
   */
  ownKey: { name: string; service: string } | null
  aiOn: boolean
  local: Required<LocalModel> | null
  prefs: { notifications: boolean; badge: boolean; editor: 'auto' | EditorChoice | (string & {}); usage: boolean }
  /** The state folder and the user's home folder. */
  home: string
  userHome: string
}

export interface SetupRepo {
  path: string
  name: string
  /** The number of listed changes. */
  worktrees: number
}

export interface SetupAgent {
  kind: AgentKind
  /** Whether the agent was found on this machine. */
  present: boolean
  /** Whether the agent's settings contain our hooks. */
  connected: boolean
}

/** A repository found in one of the user's usual folders, which can be added as a project. */
export interface FoundRepo {
  path: string
  name: string
  /** The number of linked worktrees. */
  worktrees: number
  /** In milliseconds. */
  lastUsed: number
}

/** A found repository in the reply of `/api/found`. */
export interface OfferedRepo extends FoundRepo {
  /** Whether the repository has already been added. */
  watching: boolean
}

/** The lines that connecting an agent's hooks or browser tool would add to its settings. */
export interface HookPreview {
  file: string
  lines: string[]
}
