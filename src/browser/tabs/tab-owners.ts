import type { BrowserTab } from '../../../common/records/browser.ts'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'

export interface TabOwner {
  /** Real path of the folder that the tab belongs to. */
  dir: string
  /** Set by the user, or because the tab was opened for a change. Guesses don't replace it. */
  pinned: boolean
}

export interface TabOwners {
  tabOwner(id: string): TabOwner | undefined
  setTabOwner(id: string, dir: string, pinned?: boolean): void
  /** Calls `changed` whenever a tab gets another owner, until the returned function is called. */
  followOwners(changed: () => void): () => void
  /** Saves pending changes now. */
  saveOwners(): void
}

/** A path alone is an owner that isn't pinned. */
type Stored = Record<string, string | { dir?: unknown; pinned?: unknown }>

const SAVE_MS = 1000

/** Stores which folder each tab belongs to, since the browser outlives the engine. */
export function createTabOwners(browserTabs: () => Promise<BrowserTab[]>): TabOwners {
  const file = home('browser-tabs.json')
  let known: Map<string, TabOwner> | undefined
  let saving: NodeJS.Timeout | undefined
  const followers = new Set<() => void>()

  const owners = () => {
    known ??= new Map(Object.entries(readJson<Stored>(file, {})).flatMap(([id, stored]) => read(id, stored)))
    return known
  }
  const saveOwners = () => {
    if (!saving) return
    clearTimeout(saving)
    saving = undefined
    const stored = [...owners()].map(([id, { dir, pinned }]) => [id, pinned ? { dir, pinned } : dir])
    try {
      writeJson(file, Object.fromEntries(stored), { mode: 0o600 })
    } catch {
      // Only the next engine needs the file.
    }
  }
  const forgetClosed = async () => {
    // Keep the owners of tabs that are opened while the browser answers.
    const before = [...owners().keys()]
    const open = new Set((await browserTabs()).map(({ id }) => id))
    // A browser without tabs isn't running.
    if (open.size > 0) for (const id of before) if (!open.has(id)) owners().delete(id)
  }

  return {
    tabOwner: (id) => owners().get(id),
    setTabOwner(id, dir, pinned = false) {
      const before = owners().get(id)
      if (before?.pinned && !pinned) return
      if (before?.dir === dir && before.pinned === pinned) return
      owners().set(id, { dir, pinned })
      for (const changed of followers) changed()
      saving ??= setTimeout(() => void forgetClosed().then(saveOwners), SAVE_MS).unref()
    },
    followOwners(changed) {
      followers.add(changed)
      return () => void followers.delete(changed)
    },
    saveOwners,
  }
}

function read(id: string, stored: Stored[string]): [string, TabOwner][] {
  if (typeof stored === 'string') return [[id, { dir: stored, pinned: false }]]
  return typeof stored?.dir === 'string' ? [[id, { dir: stored.dir, pinned: stored.pinned === true }]] : []
}
