import type { AgentKind } from './agents.ts'
import type { EditorChoice, LocalModel } from './settings.ts'

/** The answer of `/api/setup`: what is watched, connected and chosen. */
export interface SetupInfo {
  repos: SetupRepo[]
  /** All that can be connected, in the order of `AGENT_KINDS`. */
  agents: SetupAgent[]
  /** The models of the hosted AI or of one's own key; null when nobody has to sign in, and there is no key. */
  hosted: { model: string; fileModel: string } | null
  /** A key in the environment, which goes before the hosted AI: its variable, and the service that is asked with it. */
  ownKey: { name: string; service: string } | null
  aiOn: boolean
  local: Required<LocalModel> | null
  prefs: { notifications: boolean; badge: boolean; editor: 'auto' | EditorChoice | (string & {}); usage: boolean }
  /** The state folder, and the person's home folder. */
  home: string
  userHome: string
}

export interface SetupRepo {
  path: string
  /** The folder's name. */
  name: string
  /** Its listed changes. */
  worktrees: number
}

export interface SetupAgent {
  kind: AgentKind
  /** Found on this machine. */
  present: boolean
  /** Its settings hold our hooks. */
  connected: boolean
}

/** A repository in one of the person's usual folders, offered as a project to add. */
export interface FoundRepo {
  path: string
  /** The folder's name. */
  name: string
  /** Its linked worktrees. */
  worktrees: number
  /** In milliseconds. */
  lastUsed: number
}

/** A found repository in the answer of `/api/found`. */
export interface OfferedRepo extends FoundRepo {
  /** It is a project already. */
  watching: boolean
}

/** What connecting an agent's hooks or browser tool would add to its settings. */
export interface HookPreview {
  file: string
  lines: string[]
}
