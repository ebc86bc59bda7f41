import type { AgentKind } from '../../../common/records/agents.ts'
import type { OfferedRepo } from '../../../common/records/setup.ts'
import { listFlags } from '../../core/state/state.ts'

/** State of the setup sheet. */
export interface Setup {
  step: 'project' | 'agents' | 'pick'
  /** Whether no project was watched when setup opened. It can't be closed then. */
  isFirst: boolean
  /** Agents connected since setup opened. `connecting` are still in progress. */
  connected: AgentKind[]
  connecting: AgentKind[]
  /** Repositories in the user's usual folders. */
  found?: OfferedRepo[]
  busy?: boolean
  error?: string
  /** Text of the path field. */
  typed: string
  /** Folder and name of the project that was added, or whose work is picked. */
  repo?: string
  name?: string
  pick?: WorkPick
  /** The agent whose sheet "What Connect changes" is open. `lines` are its exact lines, if they are shown. */
  sheet?: AgentKind
  lines?: string[]
}

/** State of the work picker. */
export interface WorkPick {
  /** Whether it is a step of setup, and not opened from the menu of the list. */
  inFlow: boolean
  /** The offered changes, in order. Missing until the engine has checked all of them. */
  ids?: string[]
  /** Ids of the selected changes. */
  on: Set<string>
}

/** Undefined while setup is closed. */
export const sheetState = { setup: undefined as Setup | undefined }

/** Whether no project is watched. */
export const isFirstRun = (): boolean => listFlags.repoList.length === 0
