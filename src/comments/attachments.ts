import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { basename, extname, join } from 'node:path'
import type { Image } from '../../common/records/comments.ts'
import { readPart } from '../base/files/file-part.ts'
import { runProgram } from '../base/programs/programs.ts'
import { keepBytes, keepFile } from '../base/state/hash-store.ts'
import { home } from '../base/state/home.ts'
import { ownFolder } from '../git/worktree/own-folder.ts'

export const IMAGE_TYPES = ['png', 'jpg', 'jpeg', 'webp', 'gif']
export const VIDEO_TYPES = ['mp4', 'webm', 'mov', 'm4v']

const MAX_FILES = 8
const MAX_IMAGE_MB = 20
const MAX_VIDEO_MB = 300
const MAX_CAPTION = 80
const MB = 2 ** 20

/**
 * Stores images and videos, given as `path` or `path::caption`. Rejects at the first invalid one, but keeps those
 * before it. Uses the worktree if the state folder can't be written.
 */
export async function storeImages(files: readonly string[], worktree?: string): Promise<Image[]> {
  if (files.length > MAX_FILES) throw new Error(`at most ${MAX_FILES} images or videos at a time`)
  const images: Image[] = []
  for (const file of files) images.push(await storeImage(file, worktree))
  return images
}

/** Stores an attachment in the same folder as `storeImages`. Returns its path. */
export function keepAsset(name: string, bytes: Uint8Array, worktree?: string): string {
  try {
    return keepBytes(home('assets'), name, bytes)
  } catch (error) {
    if (!worktree) throw error
    return keepBytes(ownFolder(worktree, 'assets'), name, bytes)
  }
}

/** Returns the path of an attachment in the worktree, for agents whose sandbox can't write to the state folder. */
export function waitingAsset(worktree: string, name: string): string {
  return join(worktree, '.quillmap', 'assets', name)
}

/** Returns the file name, without extension, of attachments with this content. */
export function assetHash(bytes: Uint8Array): string {
  return nameFor(createHash('sha256').update(bytes).digest('hex'))
}

/** Reads the size in pixels from the first bytes of a PNG. */
export function pngSize(bytes: Buffer): { w: number; h: number } | undefined {
  return bytes.length > 24 ? { w: bytes.readUInt32BE(16), h: bytes.readUInt32BE(20) } : undefined
}

async function storeImage(argument: string, worktree: string | undefined): Promise<Image> {
  const [, path = argument, caption] = /^(.*?)::(.*)$/s.exec(argument) ?? []
  const name = basename(path)
  const ext = extname(path).slice(1).toLowerCase()
  const isVideo = VIDEO_TYPES.includes(ext)
  if (!isVideo && !IMAGE_TYPES.includes(ext)) throw new Error(`${name} isn't a png, jpg, webp, gif, mp4, webm or mov`)
  const limit = isVideo ? MAX_VIDEO_MB : MAX_IMAGE_MB
  const stat = statSync(path, { throwIfNoEntry: false })
  if (!stat?.isFile()) throw new Error(`${name} isn't there.`)
  const { size } = stat
  if (size > limit * MB) throw new Error(`${name} is ${Math.round(size / MB)}MB; limit ${limit}MB`)

  const kept = await keepCopy(path, ext, worktree)
  return {
    hash: basename(kept, `.${ext}`),
    ext: ext as Image['ext'],
    name,
    ...(!isVideo && (await imageSize(kept, ext))),
    ...(caption && { caption: caption.slice(0, MAX_CAPTION) }),
  }
}

async function keepCopy(path: string, ext: string, worktree: string | undefined): Promise<string> {
  const nameOf = (sha256: string) => `${nameFor(sha256)}.${ext}`
  try {
    return await keepFile(home('assets'), path, nameOf)
  } catch (error) {
    if (!worktree) throw error
    return keepFile(ownFolder(worktree, 'assets'), path, nameOf)
  }
}

async function imageSize(file: string, ext: string): Promise<{ w: number; h: number } | undefined> {
  const size = (ext === 'png' && pngSize(readPart(file, 0, 32))) || (await measure(file)) || (await measureOnMac(file))
  return size?.w && size.h ? size : undefined
}

async function measure(file: string): Promise<{ w: number; h: number } | undefined> {
  // Load this only when needed: most attachments are PNGs, and the agent is waiting for the command.
  const { imageSizeFromFile } = await import('image-size/fromFile')
  try {
    const { width, height } = await imageSizeFromFile(file)
    return { w: width, h: height }
  } catch {
    return undefined
  }
}

/** `sips` only exists on macOS, and reads more formats. */
async function measureOnMac(file: string): Promise<{ w: number; h: number } | undefined> {
  const { stdout } = await runProgram('/usr/bin/sips', ['-g', 'pixelWidth', '-g', 'pixelHeight', file])
  const [w, h] = ['pixelWidth', 'pixelHeight'].map((key) => Number(new RegExp(`${key}: (\\d+)`).exec(stdout)?.[1] ?? 0))
  return w && h ? { w, h } : undefined
}

function nameFor(sha256: string): string {
  return sha256.slice(0, 32)
}
