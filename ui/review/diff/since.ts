import { engineUrl } from '../../../common/engine-api.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { redraw } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { fileHash, viewedState } from '../../core/viewed.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { diffState } from '../model/state.ts'
import { whileOpen } from '../model/worktree-files.ts'

const MODES = [
  ['since', 'Since you viewed'],
  ['whole', 'Whole change'],
] as const

type Mode = (typeof MODES)[number][0]

/** How the file on screen is shown. Edits don't change the mode. */
let onScreen: { path: string; mode: Mode; hunks?: readonly DiffHunk[] } | undefined

/**
 * Returns the switch above the diff of a file that was edited since it was viewed, and the hunks to show if not all.
 * `stays` means that the file is already on screen.
 */
export function sinceView(path: string, stays: boolean): { tabs?: Html; hunks?: readonly DiffHunk[] } {
  if (exportedPage) return {}
  const before = stays && onScreen?.path === path ? onScreen : undefined
  if (viewedState(path) !== 'changed') {
    onScreen = { path, mode: 'whole' }
    return {}
  }
  const { sinceCache, sinceMode } = diffState
  const key = `${pageState.openId}|${path}|${fileHash(path)}`
  const known = sinceCache.get(key)
  if (known === undefined) void loadSince(path, key)
  // Show the previous hunks until the new ones are loaded.
  const hunks = known ?? before?.hunks
  const mode = leavesOutAsked(path, hunks) ? 'whole' : (before?.mode ?? sinceMode.get(path) ?? 'since')
  onScreen = { path, mode, hunks }
  if ((known === undefined && !hunks) || hunks?.length === 0) return {}
  const tabs = MODES.map(
    ([name, label]) =>
      html`<button role="tab" class="${name === mode && 'on'}" data-since="${name}" aria-selected="${String(name === mode)}">${label}</button>`,
  )
  return {
    tabs: html`<div class="since"><span class="seg" role="tablist">${tabs}</span></div>`,
    hunks: (mode === 'since' && hunks) || undefined,
  }
}

/** Returns the hunks since the user viewed a file, if the diff on screen shows only those. */
export function sinceHunks(path: string): readonly DiffHunk[] | undefined {
  return onScreen?.path === path && onScreen.mode === 'since' && onScreen.hunks?.length ? onScreen.hunks : undefined
}

/** Whether the file was opened at a line outside of these hunks. */
function leavesOutAsked(path: string, hunks: readonly DiffHunk[] | undefined): boolean {
  const { asked } = diffState
  if (asked?.path !== path || !hunks) return false
  return !hunks.some(({ lines }) => lines.some(({ newNo }) => newNo === asked.line))
}

async function loadSince(path: string, key: string): Promise<void> {
  const { sinceCache } = diffState
  sinceCache.set(key, null)
  const answer = getJson(engineUrl('GET /api/since', { ...openChange(), path }))
  const stored = answer.then(
    ({ hunks }) => sinceCache.set(key, hunks ?? []),
    () => sinceCache.set(key, []),
  )
  if (await whileOpen(pageState.openId, stored)) redraw('pane')
}

/** Shows what changed since the user viewed a file, or its whole change. Without a mode, returns to the default. */
export function setSinceMode(path: string, mode?: 'since' | 'whole'): void {
  if (mode) diffState.sinceMode.set(path, mode)
  else diffState.sinceMode.delete(path)
  if (onScreen?.path === path) onScreen = undefined
  diffState.asked = null
}
