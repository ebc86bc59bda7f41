import type { AgentKind } from '../../../common/records/agents.ts'
import type { OfferedRepo } from '../../../common/records/setup.ts'
import { listFlags } from '../../core/state/state.ts'

/** The way from a new project to its changes. */
export interface Setup {
  step: 'project' | 'agents' | 'pick'
  /** No project was watched when it opened: there is nothing to go back to. */
  isFirst: boolean
  /** Agents connected since it opened, and those that are being connected. */
  connected: AgentKind[]
  connecting: AgentKind[]
  /** Repositories in the person's usual folders. */
  found?: OfferedRepo[]
  busy?: boolean
  error?: string
  /** The text of the path field. */
  typed: string
  /** The project that was added, or whose work is picked: its folder and its name. */
  repo?: string
  name?: string
  pick?: WorkPick
  /** The agent whose "What Connect changes" is open, with the exact lines when they are on show. */
  sheet?: AgentKind
  lines?: string[]
}

/** Which changes of a project the person wants in the list. */
export interface WorkPick {
  /** One of setup's steps, and not opened from the list's menu. */
  inFlow: boolean
  /** The changes offered, in order; absent until the engine has looked at them all. */
  ids?: string[]
  /** The ids that are ticked. */
  on: Set<string>
}

/** The setup whose sheet is open; none while it is closed. */
export const sheetState = { setup: undefined as Setup | undefined }

/** No project is watched. */
export const isFirstRun = (): boolean => listFlags.repoList.length === 0
