import { existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, isAbsolute, normalize } from 'node:path'
import type { Comment, CommentTurn, Image } from '../../common/records/comments.ts'
import { guarded } from '../base/state/home.ts'
import { storeImages } from './attachments.ts'

// Agents often only name the recordings that they made.

const NAMES_VIDEO = /\.(mp4|webm|mov|m4v)\b/i
const VIDEO_PATH = /(?<=^|[\s`'"(<])(?:~|file:\/\/|\/)[^\s`'")>]*\.(?:mp4|webm|mov|m4v)(?=$|[\s`'")>.,;:])/gim

/** What became of the recordings that agents named, by path, size and time; undefined for one that couldn't be kept. */
const named = new Map<string, Promise<Image | undefined>>()

/** The recordings that a text names, where they exist and reading them asks the person nothing. */
export function videoPaths(text: string): string[] {
  return [...new Set((text.match(VIDEO_PATH) ?? []).flatMap((name) => namedFile(name) ?? []))]
}

/** The file that an agent named by a path, also after `~/` or `file://`; undefined when it isn't there, or guarded. */
export function namedFile(name: string): string | undefined {
  const path = normalize(name.replace(/^file:\/\//, '').replace(/^~(?=\/)/, homedir()))
  return isAbsolute(path) && !guarded(path) && existsSync(path) ? path : undefined
}

/** The comments with the recordings that agents only named among the images of those turns. */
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
