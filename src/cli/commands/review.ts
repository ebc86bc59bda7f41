import { engineUrl } from '../../../common/engine-api.ts'
import { Refusal, refusing } from '../../base/refusal.ts'
import { postToEngine, reachEngine } from '../../base/state/engine-client.ts'
import { hasCommits, nothingToReview, removeReview, startReview } from '../../work/review/review.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'

const WAIT_MS = 800

/** Checks out a colleague's branch or pull request, and adds it to the running engine. */
export async function review(args: Args): Promise<void> {
  const [reference] = args.rest
  if (!reference) throw new Refusal('usage: quillmap review <branch|#PR|PR URL> [repo]')
  const repo = repoArg(args, 1)
  console.log(`Fetching ${reference}…`)
  const startedAt = Date.now()
  const checkout = await refusing(() => startReview(repo, reference))
  const { label, title, sha, path, createdAt } = checkout
  if (!(await hasCommits(checkout))) {
    // An older checkout may contain the user's comments.
    if (createdAt >= startedAt) await removeReview(path)
    throw new Refusal(await nothingToReview(checkout))
  }
  console.log(`Ready: ${label}${title ? ` — ${title}` : ''} (${sha.slice(0, 8)})\n  checked out in ${path}`)

  const engine = (await reachEngine()) ?? { port: args.port, token: '' }
  // An engine that refuses the request uses another state folder, so it doesn't show this checkout.
  const shown = await postToEngine(engine, engineUrl('POST /api/notify'), { cwd: path, agent: null }, WAIT_MS).then(
    ({ status }) => status === 200,
    () => false,
  )
  if (shown) console.log(`Open http://localhost:${engine.port} — it has its own tab.`)
  else console.log('Start the app with `quillmap up --open` to review it.')
}
