import { existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, isAbsolute, resolve } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import type { ReplyOf } from '../../../common/engine-api.ts'
import { asText, textOrNone } from '../../../common/json-values.ts'
import { foundRepos } from '../../agents/connect/found-repos.ts'
import { profileName } from '../../analysis/rules/config.ts'
import { openInEditor } from '../../base/editor.ts'
import { contains } from '../../base/files/paths.ts'
import { Refused } from '../../base/refused.ts'
import { home } from '../../base/state/home.ts'
import { writeJson } from '../../base/state/json-file.ts'
import { readWorking } from '../../git/files/working-files.ts'
import type { WorkTracker } from '../../work/work-tracker.ts'
import type { EngineContext } from '../context/context.ts'
import { DONE, type Routes } from '../requests/route.ts'

/** In bytes. */
const MAX_SOURCE = 2_000_000

/** The watched repositories, their atlases and profiles. */
export const reposRoutes = {
  async 'GET /api/found'({ engine: { tracker } }) {
    const found = await foundRepos()
    return { found: found.map((repo) => ({ ...repo, watching: tracker.repos.includes(repo.path) })) }
  },

  'GET /api/atlas'({ engine: { tracker }, change, query }) {
    const named = change?.repo ?? query.repo ?? tracker.repos[0]
    if (named === undefined) throw new Refused('No repository yet.', 404)
    return tracker.atlasFor(watched(tracker, named))
  },

  'GET /api/repo-source': ({ engine: { tracker }, query: { repo, path = '' } }) =>
    sourceOf(watched(tracker, repo ?? tracker.repos[0]), path),

  /** Saves the profile that the atlas suggests, and applies it. */
  async 'POST /api/profile'({ engine, body }) {
    const repo = repoToRead(engine, body.repo)
    const { profileSource, suggestedProfile } = await engine.tracker.atlasFor(repo)
    if (profileSource) throw new Refused(`This repo already has a profile (${profileSource}).`, 409)
    if (!suggestedProfile) throw new Refused('Nothing to suggest for this repo.')
    const file = home('profiles', `${profileName(repo)}.json`)
    writeJson(file, suggestedProfile.profile, { indent: 2 })
    readAnew(engine, repo)
    return { ok: true, file }
  },

  'POST /api/rescan'({ engine, body }) {
    readAnew(engine, repoToRead(engine, body.repo))
    return DONE
  },

  'POST /api/repos': ({ engine, body }) => addRepo(engine, asText(body.path)),

  'POST /api/repos/remove'({ engine: { tracker }, body }) {
    const repo = textOrNone(body.repo)
    if (!repo || !tracker.removeRepo(repo)) throw new Refused('Not a watched project.')
    return DONE
  },

  'POST /api/open-repo': ({ engine: { tracker }, body }) => ({
    ok: true,
    editor: openInEditor(watched(tracker, textOrNone(body.repo))),
  }),
} satisfies Routes

/** Only code of watched repositories may be read or opened. */
function watched({ repos }: WorkTracker, repo: string | undefined): string {
  if (repo === undefined || !repos.includes(repo)) throw new Refused('Not a watched repository.', 404)
  return repo
}

function repoToRead({ tracker: { repos } }: EngineContext, named: unknown): string {
  const repo = textOrNone(named) ?? repos[0]
  if (repo === undefined || !repos.includes(repo)) throw new Refused('Unknown repository.')
  return repo
}

/** Reloads the configuration of a repository, and makes the pages reload its atlas. */
function readAnew({ tracker, send }: EngineContext, repo: string): void {
  tracker.forgetConfig(repo)
  send('atlas', { repo })
}

/** Accepts a path as it is copied from a terminal: in quotes, or with backslashes before blanks. */
function typedFolder(path: string): string {
  const plain = path.trim().replace(/^(['"])(.+)\1$/s, '$2')
  const folder = plain.replace(/^~(?=\/|$)/, () => homedir())
  return existsSync(folder) ? folder : folder.replace(/\\(.)/g, '$1')
}

function addRepo({ tracker, usage, send }: EngineContext, path: string): ReplyOf<'POST /api/repos'> {
  const folder = typedFolder(path)
  if (!isAbsolute(folder) || !existsSync(folder)) throw new Refused('Pick a folder that exists on this computer.')
  const before = [...tracker.repos]
  const repo = tracker.addRepo(folder)
  if (!repo) throw new Refused("That folder isn't a git repository.")
  void tracker.tick()
  const already = before.includes(repo)
  const worktrees = tracker.list().filter((change) => change.repoPath === repo).length
  if (!already) {
    usage.capture('project added', { worktrees })
    // If the repository has no changes yet, no other event reaches the open pages.
    send('atlas', { repo })
  }
  return { repo, name: basename(repo), already }
}

function sourceOf(repo: string, path: string): ReplyOf<'GET /api/repo-source'> {
  const file = resolve(repo, path)
  const stat = contains(repo, file) ? attempt(() => statSync(file)) : undefined
  if (!stat?.isFile() || stat.size > MAX_SOURCE) throw new Refused('Not a file in this repository.', 404)
  return { lines: readWorking(repo, path).split('\n') }
}
