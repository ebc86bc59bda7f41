export type UpdateChannel = 'stable' | 'beta'

export interface UpdateState {
  /**
   * "ready": installed when the app quits; "manual": the user has to download it; "disabled": no updates until the app
   * restarts.
   */
  phase: 'idle' | 'checking' | 'downloading' | 'verifying' | 'ready' | 'manual' | 'error' | 'disabled'
  /** The running version. */
  current: string
  channel: UpdateChannel
  /** The available version and its release notes. Kept after an error. */
  version?: string
  notes?: string
  /** 0 to 1, only while downloading. */
  progress?: number
  /** Why updates are disabled, why this one is manual, or what failed. */
  message?: string
  /** When the last check started, in ISO 8601. */
  lastCheck?: string
}
