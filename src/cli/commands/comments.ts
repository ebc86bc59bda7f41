import type { Image } from '../../../common/records/comments.ts'
import { plainly, Refusal } from '../../base/refusal.ts'
import { toPrompt } from '../../comments/agent-texts.ts'
import { storeImages } from '../../comments/attachments.ts'
import { readComments } from '../../comments/comment-file.ts'
import * as store from '../../comments/comments.ts'
import { videoPaths } from '../../comments/named-files.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'

// The commands with which agents answer the reviewer. They change the worktree's comments alone, and the engine notices.

export async function printComments(args: Args): Promise<void> {
  process.stdout.write(toPrompt(readComments(repoArg(args))))
}

export async function resolve(args: Args): Promise<void> {
  const [id] = args.rest
  if (!id) throw new Refusal('usage: quillmap resolve <id> [repo] [--note "..."]')
  const worktree = repoArg(args, 1)
  const note = noteOf(args)
  const images = await attached(args, worktree)
  const { text } = await plainly(() => store.update(worktree, id, { status: 'resolved', by: 'agent', note, images }))
  console.log(`resolved [${id}] ${text}`)
}

export async function reply(args: Args): Promise<void> {
  const [id] = args.rest
  const note = noteOf(args)
  if (!id || !note) throw new Refusal('usage: quillmap reply <id> [repo] --note "..."')
  const worktree = repoArg(args, 1)
  const images = await attached(args, worktree)
  const { text } = await plainly(() => store.reply(worktree, id, { by: 'agent', text: note, images }))
  console.log(`replied to [${id}] ${text}`)
}

export async function share(args: Args): Promise<void> {
  const worktree = repoArg(args)
  const images = await attached(args, worktree)
  const [file, line] = args.flag('file')?.split(':') ?? []
  const target = file ? { file, ...(Number(line) > 0 && { line: Number(line) }) } : undefined
  const { id } = await plainly(() => store.share(worktree, { text: noteOf(args) ?? '', images, target }))
  console.log(`shared [${id}]${images.length > 0 ? ` with ${images.length} attachment(s)` : ''}`)
}

export async function ask(args: Args): Promise<void> {
  const { questions } = args
  if (questions.length === 0) {
    throw new Refusal('usage: quillmap ask [repo] --question "..." --option "A" --option "B" [--multi]')
  }
  const worktree = repoArg(args)
  const { id } = await plainly(() => store.ask(worktree, { questions: [...questions], via: 'cli' }))
  console.log(`asked [${id}]. Keep working; the reviewer's answer reaches you like a review comment.`)
}

/** What stands after `--note`. A text that looks like an option can't be told from one, and must not get lost unseen. */
function noteOf({ flags, flag }: Args): string | undefined {
  if (flags.get('note') === true) throw new Refusal('--note needs a text that doesn\'t begin with "--".')
  return flag('note')
}

/** Keeps what `--image` names, and the recordings that the note names. */
async function attached(args: Args, worktree: string): Promise<Image[]> {
  const named = args.images.map((image) => image.split('::')[0])
  const videos = videoPaths(args.flag('note') ?? '').filter((path) => !named.includes(path))
  return plainly(() => storeImages([...args.images, ...videos], worktree))
}
