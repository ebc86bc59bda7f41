import type { UpdateState } from '../../common/records/updates.ts'
import { clock } from '../kit/pieces/text.ts'

/** Describes the state of the app's updater in one line. */
export function updateStatusLine(state: UpdateState | null | undefined): string {
  if (!state) return ''
  const { phase, version, progress = 0, message, lastCheck } = state
  switch (phase) {
    case 'disabled':
      return `Off: ${message || 'this build can’t update itself'}.`
    case 'checking':
      return 'Checking…'
    case 'downloading':
      return `Downloading ${version} · ${Math.round(progress * 100)}%`
    case 'verifying':
      return `Checking ${version}’s signature…`
    case 'ready':
      return `${version} is ready. Restart to update.`
    case 'manual':
      return `${version} needs a one-time download.`
    case 'error':
      return message || 'The last check failed.'
    default:
      return lastCheck ? `Up to date. Checked ${clock(lastCheck)}.` : 'Checks every 30 minutes.'
  }
}
