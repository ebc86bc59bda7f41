import type { Image } from '../../../common/records/comments.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { Refusal, refusing } from '../../base/refusal.ts'
import { toPrompt } from '../../comments/agent-texts.ts'
import { storeImages } from '../../comments/attachments.ts'
import { readComments } from '../../comments/comment-file.ts'
import * as store from '../../comments/comments.ts'
import { videoPaths } from '../../comments/named-files.ts'
import { allComments } from '../../comments/past-comments.ts'
import { mainCheckout } from '../../git/worktree/main-checkout.ts'
import { listWorktrees } from '../../git/worktree/worktrees.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'
import { refuseInSandbox } from '../arguments/sandbox.ts'

// Commands with which agents answer comments. The engine detects the changes in the worktree's comment file.

export async function printComments(args: Args): Promise<void> {
  process.stdout.write(toPrompt(readComments(repoArg(args))))
}

export async function resolve(args: Args): Promise<void> {
  const [id] = args.rest
  if (!id) throw new Refusal('usage: quillmap resolve <id> [repo] [--note "..."]')
  const worktree = await worktreeOf(id, args)
  const note = args.flag('note')
  const images = await attached(args, worktree)
  const { text } = await write(worktree, () =>
    store.update(worktree, id, { status: 'resolved', by: 'agent', note, images }),
  )
  console.log(`resolved [${id}] ${text}`)
}

export async function reply(args: Args): Promise<void> {
  const [id] = args.rest
  const note = args.flag('note')
  if (!id || !note) throw new Refusal('usage: quillmap reply <id> [repo] --note "..."')
  const worktree = await worktreeOf(id, args)
  const images = await attached(args, worktree)
  const { text } = await write(worktree, () => store.reply(worktree, id, { by: 'agent', text: note, images }))
  console.log(`replied to [${id}] ${text}`)
}

export async function share(args: Args): Promise<void> {
  const worktree = repoArg(args)
  const images = await attached(args, worktree)
  const [file, line] = args.flag('file')?.split(':') ?? []
  const target = file ? { file, ...(Number(line) > 0 && { line: Number(line) }) } : undefined
  const { id } = await write(worktree, () => store.share(worktree, { text: args.flag('note') ?? '', images, target }))
  console.log(`shared [${id}]${images.length > 0 ? ` with ${images.length} attachment(s)` : ''}`)
}

export async function ask(args: Args): Promise<void> {
  const { questions } = args
  if (questions.length === 0) {
    throw new Refusal('usage: quillmap ask [repo] --question "..." --option "A" --option "B" [--multi]')
  }
  const worktree = repoArg(args)
  const { id } = await write(worktree, () => store.ask(worktree, { questions: [...questions], via: 'cli' }))
  console.log(`asked [${id}]. Keep working; the reviewer's answer reaches you like a review comment.`)
}

/**
 * Returns the worktree that has the comment: the given one or, without an argument, any of the repository. Agents also
 * run commands in the main folder while they work in another worktree.
 */
async function worktreeOf(id: string, args: Args): Promise<string> {
  const here = repoArg(args, 1)
  const hasIt = (path: string) => allComments({ id: changeIdOf(path), path }).some((comment) => comment.id === id)
  if (args.rest[1] || hasIt(here)) return here
  const others = await listWorktrees(mainCheckout(here)).catch(() => [])
  return others.find(({ path }) => hasIt(path))?.path ?? here
}

/** Changes comments, and explains errors that a sandbox causes. */
function write<T>(worktree: string, change: () => T): Promise<T> {
  return refusing(() => {
    try {
      return change()
    } catch (error) {
      const { code = '' } = Object((error as Error).cause) as NodeJS.ErrnoException
      if (['EROFS', 'EACCES', 'EPERM'].includes(code)) refuseInSandbox(`writing to ${worktree}`)
      throw error
    }
  })
}

/** Stores the files named by `--image`, and the recordings mentioned in the note. */
async function attached(args: Args, worktree: string): Promise<Image[]> {
  const named = args.images.map((image) => image.split('::')[0])
  const videos = videoPaths(args.flag('note') ?? '').filter((path) => !named.includes(path))
  return refusing(() => storeImages([...args.images, ...videos], worktree))
}
