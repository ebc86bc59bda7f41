import { writeFileSync } from 'node:fs'
import type { SavedAnalysis, SavedWork, SavedWorkspace } from '../../../common/records/saved-page.ts'
import type { ChangeInfo } from '../../../common/records/work.ts'
import { savedAgent, savedComment, withoutSecrets } from '../../account/clean-saved.ts'
import { Refusal } from '../../base/refusal.ts'
import { readComments } from '../../comments/comment-file.ts'
import { mainCheckout } from '../../git/worktree/main-checkout.ts'
import { ignoreInGit } from '../../git/worktree/own-folder.ts'
import { page } from '../../server/pages/page.ts'
import { WorkTracker } from '../../work/work-tracker.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'
import { analysisOf } from './analyze.ts'

const DEFAULT_FILE = 'quillmap-review.html'

/** Saves a change, or all changes of a repository, as a page that works without an engine. */
export async function exportPage(args: Args): Promise<void> {
  const folder = repoArg(args)
  const file = args.flag('out') ?? DEFAULT_FILE
  const data = args.flags.has('workspace')
    ? await savedWorkspace(folder, agentNames(args.flag('agents')))
    : await savedAnalysis(folder, args.flag('base'))
  const html = await page({ data: withoutSecrets(data), fragment: args.flags.has('fragment') })
  try {
    writeFileSync(file, html)
  } catch (error) {
    throw new Refusal(`Couldn't write ${file}: ${(error as Error).message}`)
  }
  if (file === DEFAULT_FILE) ignoreInGit('.', file)
  console.log(`wrote ${file}${'sessions' in data ? ` (${data.sessions.length} sessions)` : ''}`)
  // Don't wait for requests about pull requests that may still be running.
  process.exit()
}

async function savedAnalysis(worktree: string, base?: string): Promise<SavedAnalysis> {
  return { ...(await analysisOf(worktree, base)), comments: readComments(worktree).map(savedComment) }
}

async function savedWorkspace(folder: string, agents: ReadonlyMap<string, string>): Promise<SavedWorkspace> {
  const repo = mainCheckout(folder)
  const tracker = new WorkTracker({ repos: [repo], persist: false })
  await tracker.tick()
  // The exported page can't request an analysis later, so every change needs one now.
  for (const { id, older } of tracker.list()) if (older) tracker.retryAnalysis(tracker.get(id)!)
  await tracker.idle()
  const sessions = tracker.list().flatMap((change) => savedWork(tracker, change, agents) ?? [])
  const atlas = await tracker.atlasFor(repo)
  tracker.stop()
  return { workspace: true, sessions, atlas }
}

/** Returns a change without paths of this machine, or undefined if it has no analysis. */
function savedWork(
  tracker: WorkTracker,
  change: ChangeInfo,
  names: ReadonlyMap<string, string>,
): SavedWork | undefined {
  const analysis = tracker.get(change.id)?.analysis
  if (!analysis) {
    console.error(`left out ${change.branch}: ${change.analysisError}`)
    return undefined
  }
  const { path, repoPath: _, older: _older, ...item } = change
  const { repoPath: __, ...read } = analysis
  const agent = names.get(change.branch) ?? change.agent
  const agents = item.agents.map(savedAgent)
  return { ...item, agent, agents, analysis: read, comments: readComments(path).map(savedComment) }
}

/** Parses `<branch>=<agent>,…`: the names to show for the agents of these branches. */
export function agentNames(list = ''): Map<string, string> {
  const pairs = list.split(',').map((pair) => pair.split('=') as [string, string | undefined])
  return new Map(pairs.flatMap(([branch, name]) => (branch && name ? [[branch, name]] : [])))
}
