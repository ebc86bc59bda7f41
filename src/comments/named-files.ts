import { existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, isAbsolute, normalize } from 'node:path'
import type { Comment, CommentTurn, Image } from '../../common/records/comments.ts'
import { guarded } from '../base/state/home.ts'
import { storeImages } from './attachments.ts'

// Agents often only mention the videos that they have recorded.

const NAMES_VIDEO = /\.(mp4|webm|mov|m4v)\b/i
const VIDEO_PATH = /(?<=^|[\s`'"(<])(?:~|file:\/\/|\/)[^\s`'")>]*\.(?:mp4|webm|mov|m4v)(?=$|[\s`'")>.,;:])/gim

/** Stored videos by path, size and modification time. Undefined if a video couldn't be stored. */
const named = new Map<string, Promise<Image | undefined>>()

/**
 * Returns the existing videos that a text mentions, except in folders for which macOS would ask the user for
 * permission.
 */
export function videoPaths(text: string): string[] {
  return [...new Set((text.match(VIDEO_PATH) ?? []).flatMap((name) => namedFile(name) ?? []))]
}

/**
 * Resolves a path written by an agent, which may start with `~/` or `file://`. Returns undefined if the file doesn't
 * exist, or if macOS would ask the user for permission to read it.
 */
export function namedFile(name: string): string | undefined {
  const path = normalize(name.replace(/^file:\/\//, '').replace(/^~(?=\/)/, homedir()))
  return isAbsolute(path) && !guarded(path) && existsSync(path) ? path : undefined
}

/** If an agent's reply mentions a video without attaching it, attaches it. */
export function withNamedVideos(comments: readonly Comment[]): Promise<Comment[]> {
  const namesVideo = ({ by, text }: CommentTurn) => by === 'agent' && NAMES_VIDEO.test(text)
  return Promise.all(
    comments.map(async (comment) => {
      if (!comment.turns?.some(namesVideo)) return comment
      return { ...comment, turns: await Promise.all(comment.turns.map(withVideos)) }
    }),
  )
}

async function withVideos(turn: CommentTurn): Promise<CommentTurn> {
  if (turn.by !== 'agent') return turn
  const shown = turn.images?.map((image) => image.name) ?? []
  const paths = videoPaths(turn.text).filter((path) => !shown.includes(basename(path)))
  const videos = (await Promise.all(paths.map(keepOnce))).filter((image) => image !== undefined)
  return videos.length > 0 ? { ...turn, images: [...(turn.images ?? []), ...videos] } : turn
}

function keepOnce(path: string): Promise<Image | undefined> {
  const stat = statSync(path, { throwIfNoEntry: false })
  const key = `${path} ${stat?.size} ${stat?.mtimeMs}`
  let image = named.get(key)
  if (!image) {
    image = storeImages([path]).then(
      ([kept]) => kept,
      () => undefined,
    )
    named.set(key, image)
  }
  return image
}
