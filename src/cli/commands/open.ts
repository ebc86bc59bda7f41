import { setTimeout as wait } from 'node:timers/promises'
import { type Address, type BodyOf, type EngineUrl, engineUrl, type ReplyOf } from '../../../common/engine-api.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { Refusal } from '../../base/refusal.ts'
import { postToEngine } from '../../base/state/engine-client.ts'
import type { Args } from '../arguments/args.ts'
import { engineFor } from '../arguments/engine.ts'
import { repoArg } from '../arguments/repo-arg.ts'
import { refuseInSandbox } from '../arguments/sandbox.ts'

/** Long enough to start a browser. */
const ANSWER_MS = 60_000
const TRIES = 10

type Answer<T> = Omit<Partial<T>, 'ok'> & { ok: boolean; error?: string }

type Call = <A extends Address>(url: EngineUrl<A>, data?: BodyOf<A>) => Promise<Answer<ReplyOf<A>>>

/** Opens a page in the agents' browser, as a tab of this worktree. */
export async function open(args: Args, tryAgainMs = 500): Promise<void> {
  const [url] = args.rest
  if (!url || !/^https?:\/\//.test(url)) throw new Refusal('usage: quillmap open <http(s) url> [repo]')
  const worktree = repoArg(args, 1)
  const engine = await engineFor(args)
  const call: Call = async <A extends Address>(url: EngineUrl<A>, data = {} as BodyOf<A>) => {
    const { status, text } = await postToEngine(engine, url, data, ANSWER_MS)
    return { ...JSON.parse(text), ok: status >= 200 && status < 300 }
  }

  let opened: Answer<object>
  try {
    opened = await openTab(call, url, worktree, tryAgainMs)
  } catch {
    refuseInSandbox('reaching Quillo')
    throw new Refusal(`Quillo isn't running on http://127.0.0.1:${engine.port}. Start it with: quillmap up`)
  }
  if (!opened.ok) throw new Refusal(`Quillo couldn't open it: ${opened.error || 'unknown error'}`)
  console.log(
    `Opened ${url} in the Quillo browser, shown on ${worktree}. Drive it with your quillmap-browser tools: it's the newest tab.`,
  )
}

async function openTab(call: Call, url: string, worktree: string, tryAgainMs: number): Promise<Answer<object>> {
  const tryOnce = () => call(engineUrl('POST /api/browser/new', { s: changeIdOf(worktree) }), { url })
  const { status } = await call(engineUrl('POST /api/browser/start'))
  if (status && 'error' in status) return { ok: false, error: `The browser isn’t running. ${status.error}` }
  let opened = await tryOnce()
  if (opened.ok) return opened
  // The engine may not know this worktree yet.
  await call(engineUrl('POST /api/notify'), { cwd: worktree })
  for (let n = 0; n < TRIES && !opened.ok; n++) {
    await wait(tryAgainMs)
    opened = await tryOnce()
  }
  return opened
}
