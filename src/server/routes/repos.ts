import { existsSync, statSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { homedir } from 'node:os'
import { basename, isAbsolute, resolve } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import { asText, textOrNone } from '../../../common/json-values.ts'
import type { OfferedRepo } from '../../../common/records/setup.ts'
import { foundRepos } from '../../agents/connect/found-repos.ts'
import { profileName } from '../../analysis/rules/config.ts'
import { openInEditor } from '../../base/editor.ts'
import { contains } from '../../base/files/paths.ts'
import { home } from '../../base/state/home.ts'
import { writeJson } from '../../base/state/json-file.ts'
import { readWorking } from '../../git/files/working-files.ts'
import type { EngineContext } from '../context/context.ts'
import { body, json } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'

/** In bytes. */
const MAX_SOURCE = 2_000_000

/** The watched repositories, their atlases and profiles: `/api/repos`, `/api/atlas` and others. */
export const reposRoutes: RouteGroup = async ({ context, request, response, url, change }) => {
  const { tracker } = context
  const query = (name: string) => url.searchParams.get(name) ?? undefined
  /** Only code of watched repositories may be read or opened. */
  const watched = (repo: string | undefined) => (repo !== undefined && tracker.repos.includes(repo) ? repo : undefined)
  const refuse = (error: string, status: number) => json(response, { error }, status)

  switch (url.pathname) {
    case '/api/found': {
      const offered = (await foundRepos()).map((repo) => ({ ...repo, watching: tracker.repos.includes(repo.path) }))
      return json(response, { found: offered satisfies OfferedRepo[] })
    }
    case '/api/atlas': {
      const named = change?.repo ?? query('repo') ?? tracker.repos[0]
      if (named === undefined) return refuse('No repository yet.', 404)
      const repo = watched(named)
      return repo ? json(response, await tracker.atlasFor(repo)) : refuse('Not a watched repository.', 404)
    }
    case '/api/repo-source': {
      const repo = watched(query('repo') ?? tracker.repos[0])
      return repo ? sendSource(response, repo, query('path') ?? '') : refuse('Not a watched repository.', 404)
    }
  }
  if (request.method !== 'POST') return NEXT
  const named = async () => textOrNone((await body(request)).repo)
  switch (url.pathname) {
    case '/api/profile': {
      const repo = watched((await named()) ?? tracker.repos[0])
      return repo ? saveProfile(context, response, repo) : refuse('Unknown repository.', 400)
    }
    case '/api/rescan': {
      const repo = watched((await named()) ?? tracker.repos[0])
      if (!repo) return refuse('Unknown repository.', 400)
      readAnew(context, repo)
      return json(response, { ok: true })
    }
    case '/api/repos':
      return addRepo(context, response, asText((await body(request)).path))
    case '/api/repos/remove': {
      const repo = await named()
      return repo && tracker.removeRepo(repo) ? json(response, { ok: true }) : refuse('Not a watched project.', 400)
    }
    case '/api/open-repo': {
      const repo = watched(await named())
      if (!repo) return refuse('Not a watched repository.', 404)
      return json(response, { ok: true, editor: openInEditor(repo) })
    }
    default:
      return NEXT
  }
}

/** Saves the profile that the atlas suggests, and applies it. */
async function saveProfile(context: EngineContext, response: ServerResponse, repo: string): Promise<void> {
  const { profileSource, suggestedProfile } = await context.tracker.atlasFor(repo)
  if (profileSource) return json(response, { error: `This repo already has a profile (${profileSource}).` }, 409)
  if (!suggestedProfile) return json(response, { error: 'Nothing to suggest for this repo.' }, 400)
  const file = home('profiles', `${profileName(repo)}.json`)
  writeJson(file, suggestedProfile.profile, { indent: 2 })
  readAnew(context, repo)
  json(response, { ok: true, file })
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

async function addRepo({ tracker, usage, send }: EngineContext, response: ServerResponse, path: string): Promise<void> {
  const folder = typedFolder(path)
  if (!isAbsolute(folder) || !existsSync(folder)) {
    return json(response, { error: 'Pick a folder that exists on this computer.' }, 400)
  }
  const before = [...tracker.repos]
  const repo = tracker.addRepo(folder)
  if (!repo) return json(response, { error: "That folder isn't a git repository." }, 400)
  void tracker.tick()
  const already = before.includes(repo)
  const worktrees = tracker.list().filter((change) => change.repoPath === repo).length
  if (!already) {
    usage.capture('project added', { worktrees })
    // If the repository has no changes yet, no other event reaches the open pages.
    send('atlas', { repo })
  }
  json(response, { repo, name: basename(repo), already })
}

function sendSource(response: ServerResponse, repo: string, path: string): void {
  const file = resolve(repo, path)
  const stat = contains(repo, file) ? attempt(() => statSync(file)) : undefined
  const isShown = stat?.isFile() && stat.size <= MAX_SOURCE
  if (isShown) json(response, { lines: readWorking(repo, path).split('\n') })
  else json(response, { error: 'Not a file in this repository.' }, 404)
}
