import { existsSync } from 'node:fs'
import { basename, isAbsolute, join } from 'node:path'
import { AGENT_KINDS, canBeWoken, type WakeableKind } from '../../../common/agent-kinds.ts'
import { attempt } from '../../../common/attempt.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { entriesIn } from '../../base/files/folders.ts'
import { changedAt, contains } from '../../base/files/paths.ts'
import { AGENTS } from '../kinds/agents.ts'
import { headAndTail } from './transcript-lines.ts'

/** A conversation found on disk. `at` is its modification time in milliseconds. */
export interface StoredConversation {
  kind: WakeableKind
  sessionId: string
  at: number
}

interface StoredFile {
  file: string
  at: number
}

interface Listing {
  at: number
  files: string[]
  /** Keys of conversations that weren't found. */
  missing: Set<string>
}

const DAY_MS = 24 * 60 * 60 * 1000
const DAYS = 3
const LISTED_MS = 60_000
const MAX_READ = 20
const HEAD = 64 * 1024
const TAIL = 256 * 1024

const SESSION_ID = /([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.jsonl$/
const FOLDER = /"cwd":"(?:file:\/\/)?([^"]+)"/g

/** Paths by conversation key: as reported by the conversation's own hook, and as found on disk. */
const told = new Map<string, string>()
const found = new Map<string, string>()
/** All transcripts of an agent. One listing is enough for all missing conversations. */
const listings = new Map<WakeableKind, Listing>()
/** The folders that a transcript names, by its path. Valid while its modification time is the same. */
const folders = new Map<string, { at: number; named: string[] }>()

/**
 * Returns the path of a transcript, or undefined if the conversation isn't stored. `fresh` ignores the cached listing.
 */
export function transcriptOf({ key, kind, sessionId }: AgentSession, { fresh = false } = {}): string | undefined {
  const known = [told.get(key), found.get(key)].find((file) => file && existsSync(file))
  if (known || !canBeWoken(kind)) return known
  const { files, missing } = listingOf(kind, fresh)
  if (missing.has(key)) return undefined
  const end = `${AGENTS[kind].conversations.before}${sessionId}.jsonl`
  const file = files.find((stored) => stored.endsWith(end))
  if (file) found.set(key, file)
  else missing.add(key)
  return file
}

/** Stores the path that a conversation's own hook has reported. */
export function noteTranscript({ key, sessionId }: Pick<AgentSession, 'key' | 'sessionId'>, file: string): void {
  if (isAbsolute(file) && basename(file).endsWith(`${sessionId}.jsonl`)) told.set(key, file)
}

/**
 * Returns the latest conversation of the last days that has worked in the worktree. If the worktree contains another
 * one, `isHere` decides which folders belong to it.
 */
export function latestConversation(
  worktree: string,
  isHere = (folder: string) => contains(worktree, folder),
): StoredConversation | undefined {
  const [latest] = newestFirst(AGENT_KINDS.filter(canBeWoken).flatMap((kind) => latestOf(kind, worktree, isHere) ?? []))
  if (!latest) return undefined
  const { file, at, kind, sessionId } = latest
  // The caller needs the transcript next, which may be newer than the cached listing.
  found.set(`${kind}:${sessionId}`, file)
  return { kind, sessionId, at }
}

/** Checks every folder that a transcript names, since an agent may start in the project and work in a worktree. */
function latestOf(
  kind: WakeableKind,
  worktree: string,
  isHere: (folder: string) => boolean,
): (StoredConversation & StoredFile) | undefined {
  const { recent, byWorktree } = AGENTS[kind].conversations
  const since = Date.now() - DAYS * DAY_MS
  const files = recent(worktree, DAYS).flatMap((folder) => storedIn(folder, since))
  const latest = newestFirst(files)
    .slice(0, MAX_READ)
    .find(({ file, at }) => {
      const named = foldersIn(file, at)
      return (byWorktree && named.length === 0) || named.some(isHere)
    })
  const [, sessionId] = SESSION_ID.exec(latest?.file ?? '') ?? []
  return latest && sessionId ? { kind, sessionId, ...latest } : undefined
}

function foldersIn(file: string, at: number): string[] {
  const known = folders.get(file)
  if (known?.at === at) return known.named
  const names = headAndTail(file, HEAD, TAIL).matchAll(FOLDER)
  const named = [...new Set([...names].map(([, name = '']) => attempt(() => decodeURIComponent(name)) ?? name))].filter(
    isAbsolute,
  )
  folders.set(file, { at, named })
  return named
}

function listingOf(kind: WakeableKind, fresh: boolean): Listing {
  let listing = listings.get(kind)
  if (!listing || fresh || Date.now() - listing.at >= LISTED_MS) {
    const { folder, depth } = AGENTS[kind].conversations
    listing = { at: Date.now(), files: filesUnder(folder(), depth), missing: new Set() }
    listings.set(kind, listing)
  }
  return listing
}

/** Returns the transcripts in a folder and its subfolders, latest days first. */
function filesUnder(folder: string, depth: number): string[] {
  const entries = entriesIn(folder)
  const files = entries.filter((entry) => !entry.isDirectory() && entry.name.endsWith('.jsonl'))
  const below = depth > 0 ? entries.filter((entry) => entry.isDirectory()).map(({ name }) => name) : []
  return [
    ...files.map(({ name }) => join(folder, name)),
    ...below
      .sort()
      .reverse()
      .flatMap((name) => filesUnder(join(folder, name), depth - 1)),
  ]
}

function storedIn(folder: string, since: number): StoredFile[] {
  return entriesIn(folder)
    .filter(({ name }) => name.endsWith('.jsonl'))
    .map(({ name }) => join(folder, name))
    .map((file) => ({ file, at: changedAt(file) }))
    .filter(({ at }) => at > since)
}

const newestFirst = <T extends StoredFile>(files: readonly T[]) => files.toSorted((a, b) => b.at - a.at)
