export type UpdateChannel = 'stable' | 'beta'

/** How the desktop app's updater stands. */
export interface UpdateState {
  /** "ready" installs when the app quits; "manual" needs the person to download it; "disabled" lasts for the run. */
  phase: 'idle' | 'checking' | 'downloading' | 'verifying' | 'ready' | 'manual' | 'error' | 'disabled'
  /** The running version. */
  current: string
  channel: UpdateChannel
  /** The version on offer, with its release notes; both outlast an error. */
  version?: string
  notes?: string
  /** 0 to 1, only while downloading. */
  progress?: number
  /** Why updates are off, why this one is manual, or what failed. */
  message?: string
  /** When the last check began, in ISO 8601. */
  lastCheck?: string
}
