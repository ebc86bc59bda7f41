import { constants, copyFileSync, existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { asObject, objectOrNone, textOrNone } from '../../common/json-values.ts'
import { pageLabel } from '../../common/page-info.ts'
import type { Comment } from '../../common/records/comments.ts'
import type { PageInfo, PageNote } from '../../common/records/page-notes.ts'
import { home } from '../base/state/home.ts'
import { changeJson, readJson } from '../base/state/json-file.ts'
import { hideFromGit, isFromBranch } from '../git/worktree/own-files.ts'
import { ownFolder } from '../git/worktree/own-folder.ts'
import { assetHash, keepAsset, pngSize, waitingAsset } from './attachments.ts'
import { changeComments, readComments } from './comment-file.ts'
import { unusedId } from './comments.ts'
import { LastLists } from './last-lists.ts'

// Notes have their own file, because a comment may be sent to an agent within a second, while notes are sent together.

const NAME = 'notes.json'
const MAX_CROP = 20 * 2 ** 20
const NONE: readonly PageNote[] = Object.freeze([])
const last = new LastLists<PageNote>(NAME)

/** Returns the notes that haven't been sent, oldest first. */
export function loadNotes(worktree: string): readonly PageNote[] {
  return present(worktree) ?? last.lostIn(worktree) ?? NONE
}

/** Returns undefined if there is no list, or if it came with the branch. */
function present(worktree: string): readonly PageNote[] | undefined {
  const stored = isFromBranch(worktree, NAME) ? NONE : readJson(fileOf(worktree), NONE)
  const notes = stored.filter(isNote)
  const isDamaged = stored.length > 0 && notes.length === 0
  return stored !== NONE && !isDamaged && last.accept(worktree, notes) ? notes : undefined
}

const isNote = (stored: unknown) => !!textOrNone(asObject(stored).id) && !!objectOrNone(asObject(stored).page)

/** Returns the last known notes if their file is gone, otherwise undefined. */
export function lostNotes(worktree: string): readonly PageNote[] | undefined {
  // Most worktrees never had any notes, so don't read their files.
  const lost = last.lostIn(worktree)
  return lost && !present(worktree) ? lost : undefined
}

/** Writes lost notes to the worktree again. */
export const putNotesBack = (worktree: string): void => changeNotes(worktree, (notes) => notes)

/** `crop` is a PNG. Throws "empty note". */
export function addNote(
  worktree: string,
  { text, page, crop }: { text: string; page: PageInfo; crop?: Buffer },
): PageNote {
  const said = notEmpty(text)
  const image = crop && keepCrop(worktree, crop)
  const id = unusedId(loadNotes(worktree))
  const note: PageNote = { id, text: said, createdAt: new Date().toISOString(), page, ...(image && { image }) }
  changeNotes(worktree, (notes) => [...notes, note])
  return note
}

/** Throws "no note <id>" and "empty note". */
export function updateNote(worktree: string, id: string, text: string): PageNote {
  const known = loadNotes(worktree).find((note) => note.id === id)
  if (!known) throw new Error(`no note ${id}`)
  const changed = { ...known, text: notEmpty(text) }
  changeNotes(worktree, (notes) => notes.map((note) => (note.id === id ? changed : note)))
  return changed
}

export function removeNote(worktree: string, id: string): void {
  if (loadNotes(worktree).some((note) => note.id === id)) {
    changeNotes(worktree, (notes) => notes.filter((note) => note.id !== id))
  }
}

/** Turns all notes into open comments, addressed to the conversation with the key `to`, if given. */
export function sendNotes(worktree: string, to?: string): readonly Comment[] {
  const notes = loadNotes(worktree)
  if (notes.length === 0) return []
  const batch = unusedId([])
  const createdAt = new Date().toISOString()
  const taken = [...readComments(worktree)]
  const sent = notes.map((note) => {
    const comment = commentOf(worktree, note, { id: unusedId(taken), createdAt, batch, to })
    taken.push(comment)
    return comment
  })
  changeComments(worktree, () => sent)
  const isSent = (note: PageNote) => notes.some(({ id }) => id === note.id)
  changeNotes(worktree, (current) => current.filter((note) => !isSent(note)))
  return sent
}

function commentOf(
  worktree: string,
  { text, page, image }: PageNote,
  { id, createdAt, batch, to }: { id: string; createdAt: string; batch: string; to?: string },
): Comment {
  const shot = image && copyShot(worktree, id, image)
  return {
    id,
    text,
    target: { label: pageLabel(page), ...(page.file && { file: page.file }), ...(page.line && { line: page.line }) },
    status: 'open',
    createdAt,
    ...(to && { to }),
    source: { kind: 'page', page, batch, ...(shot && { shot }) },
    ...(image && { images: [image] }),
  }
}

/** Copies the image to the worktree, where the agent may read it. */
function copyShot(worktree: string, id: string, image: NonNullable<PageNote['image']>): string | undefined {
  // The notes file is in the worktree, where others can edit it. Don't let it name a file in another folder.
  const name = basename(`${image.hash}.png`)
  const kept = home('assets', name)
  try {
    const shot = join(ownFolder(worktree, 'notes'), `${id}.png`)
    copyFileSync(existsSync(kept) ? kept : waitingAsset(worktree, name), shot, constants.COPYFILE_EXCL)
    return shot
  } catch {
    return undefined
  }
}

function keepCrop(worktree: string, crop: Buffer): PageNote['image'] {
  const size = crop.length < MAX_CROP && pngSize(crop)
  if (!size) return undefined
  const hash = assetHash(crop)
  keepAsset(`${hash}.png`, crop, worktree)
  return { hash, ext: 'png', name: 'note.png', ...size }
}

function notEmpty(text: string): string {
  if (!text.trim()) throw new Error('empty note')
  return text.trim()
}

function changeNotes(worktree: string, change: (notes: readonly PageNote[]) => readonly PageNote[]): void {
  ownFolder(worktree)
  const isUsable = present(worktree) !== undefined
  const lost = lostNotes(worktree) ?? NONE
  const notes = changeJson(fileOf(worktree), NONE, (now) => change(isUsable ? now.filter(isNote) : lost), { indent: 2 })
  hideFromGit(worktree, NAME)
  last.remember(worktree, notes)
}

function fileOf(worktree: string): string {
  return join(worktree, '.quillmap', NAME)
}
