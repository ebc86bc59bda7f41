import { writeFileSync } from 'node:fs'
import type { SavedAnalysis, SavedWork, SavedWorkspace } from '../../../common/records/saved-page.ts'
import type { TrackedWork } from '../../../common/records/work.ts'
import { savedAgent, savedComment, withoutSecrets } from '../../account/clean-saved.ts'
import { Refusal } from '../../base/refusal.ts'
import { readComments } from '../../comments/comment-file.ts'
import { mainCheckout } from '../../git/worktree/main-checkout.ts'
import { page } from '../../server/pages/page.ts'
import { Workspace } from '../../work/workspace.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'
import { analysisOf } from './analyze.ts'

/** Saves a change, or all changes of a repository, as a page that needs no engine. */
export async function exportPage(args: Args): Promise<void> {
  const folder = repoArg(args)
  const file = args.flag('out') ?? 'quillmap-review.html'
  const data = args.flags.has('workspace')
    ? await savedWorkspace(folder, agentNames(args.flag('agents')))
    : await savedAnalysis(folder, args.flag('base'))
  const html = await page({ data: withoutSecrets(data), fragment: args.flags.has('fragment') })
  try {
    writeFileSync(file, html)
  } catch (error) {
    throw new Refusal(`Couldn't write ${file}: ${(error as Error).message}`)
  }
  console.log(`wrote ${file}${'sessions' in data ? ` (${data.sessions.length} sessions)` : ''}`)
  // Lookups of pull requests may still be under way, and nobody needs their answers any more.
  process.exit()
}

async function savedAnalysis(worktree: string, base?: string): Promise<SavedAnalysis> {
  return { ...(await analysisOf(worktree, base)), comments: readComments(worktree).map(savedComment) }
}

async function savedWorkspace(folder: string, agents: ReadonlyMap<string, string>): Promise<SavedWorkspace> {
  const repo = mainCheckout(folder)
  const ws = new Workspace({ repos: [repo], persist: false })
  await ws.tick()
  // Whoever opens the page can't ask for more.
  for (const { id, older } of ws.list()) if (older) ws.retryAnalysis(ws.get(id)!)
  await ws.idle()
  const sessions = ws.list().flatMap((work) => savedWork(ws, work, agents) ?? [])
  const atlas = await ws.atlasFor(repo)
  ws.stop()
  return { workspace: true, sessions, atlas }
}

/** A change without the folders of this machine; undefined when it has no analysis. */
function savedWork(ws: Workspace, work: TrackedWork, names: ReadonlyMap<string, string>): SavedWork | undefined {
  const analysis = ws.get(work.id)?.analysis
  if (!analysis) {
    console.error(`left out ${work.branch}: ${work.analysisError}`)
    return undefined
  }
  const { path, repoPath: _, older: _older, ...item } = work
  const { repoPath: __, ...read } = analysis
  const agent = names.get(work.branch) ?? work.agent
  const agents = item.agents.map(savedAgent)
  return { ...item, agent, agents, analysis: read, comments: readComments(path).map(savedComment) }
}

/** Reads `<branch>=<agent>,…`: how to call who worked on a branch. */
export function agentNames(list = ''): Map<string, string> {
  const pairs = list.split(',').map((pair) => pair.split('=') as [string, string | undefined])
  return new Map(pairs.flatMap(([branch, name]) => (branch && name ? [[branch, name]] : [])))
}
