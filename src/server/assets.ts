import { existsSync } from 'node:fs'
import { reallyContains } from '../base/files/paths.ts'
import { keepFile } from '../base/state/hash-store.ts'
import { home } from '../base/state/home.ts'
import { waitingAsset } from '../comments/attachments.ts'
import type { Workspace } from '../work/workspace.ts'

/** The content types of what agents may attach, by the ending of its name. */
const TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
}

/** The content type that an attachment's name stands for; undefined when it isn't the name of one. */
export function assetType(name: string): string | undefined {
  const [, ending = ''] = /^[0-9a-f]{16,64}\.([a-z0-9]+)$/.exec(name) ?? []
  return Object.hasOwn(TYPES, ending) ? TYPES[ending] : undefined
}

/** An attachment's file. One that an agent could only leave in its worktree is taken into the state folder first. */
export async function assetFile({ ws }: { ws: Workspace }, name: string): Promise<string | undefined> {
  const file = home('assets', name)
  if (existsSync(file)) return file
  for (const { path } of ws.list()) {
    const waiting = waitingAsset(path, name)
    // A branch can bring a link along that leads to somebody's private file.
    if (reallyContains(path, waiting)) return keepFile(home('assets'), waiting, () => name)
  }
  return undefined
}

/** The bytes that a `Range` header asks for; "none" when the file has none of them, undefined for the whole file. */
export function byteRange(
  header: string | undefined,
  size: number,
): { start: number; end: number } | 'none' | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (!first && !last) return undefined
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start >= size || start > end ? 'none' : { start, end }
}
