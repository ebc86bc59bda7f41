import { statSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { resolve } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import { bySuffix } from '../../../common/by-suffix.ts'
import { asList, textOrNone } from '../../../common/json-values.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import { findDefinition } from '../../analysis/definition.ts'
import { workingFiles } from '../../analysis/worktree-files.ts'
import { openInEditor } from '../../base/editor.ts'
import { contains } from '../../base/files/paths.ts'
import { repoFile } from '../../base/files/repo-file.ts'
import { readWorking } from '../../git/files/working-files.ts'
import { sinceViewed } from '../../work/change/viewed-files.ts'
import type { AnalyzedSession, WorktreeSession } from '../../work/change/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'
import { type Body, body, json, texts } from '../requests/http.ts'
import { type ChangeRouteGroup, NEXT } from '../requests/route.ts'

/** In characters. */
const MAX_SOURCE = 2_000_000

/** A change's analysis, and the code of its worktree. */
export const codeRoutes: ChangeRouteGroup = async ({ context, request, response, url, change }) => {
  const query = (name: string) => url.searchParams.get(name) || undefined
  const path = query('path') ?? ''
  switch (url.pathname) {
    case '/api/analysis':
      return sendAnalysis(response, change, context.agentCommand)
    case '/api/base-options':
      return json(response, { options: await context.tracker.baseOptions(change.id), picked: change.basePicked })
    case '/api/since':
      return json(response, await sinceViewed(change, path))
    case '/api/file': {
      const isShown = change.analysis.files.some((file) => file.path === path && file.status !== 'deleted')
      if (isShown) return sendLines(response, change, path)
      return json(response, { error: 'Not a file in this diff.' }, 404)
    }
    case '/api/definition': {
      const request = { file: path, name: query('name'), text: query('text'), module: query('module') }
      return json(response, { definition: await findDefinition(change, request) })
    }
    case '/api/source':
      if ((await workingFiles(change)).has(path)) return sendLines(response, change, path, MAX_SOURCE)
      return json(response, { error: 'Not a file in this worktree.' }, 404)
  }
  if (request.method !== 'POST') return NEXT
  switch (url.pathname) {
    case '/api/base':
      return pickBase(context, response, change, textOrNone((await body(request)).ref))
    case '/api/open':
      return open(response, change, await body(request))
    case '/api/refs': {
      const { paths } = await body(request)
      return json(response, { paths: await meantFiles(change, asList(paths)) })
    }
    default:
      return NEXT
  }
}

/** Inserts the members that only the engine knows into the worker's JSON, without parsing it. */
function sendAnalysis(
  response: ServerResponse,
  { version, written: { text, agentCommand } }: AnalyzedSession,
  agent: string | null = agentCommand,
): void {
  const known = JSON.stringify({ version, agentCommand: agent } satisfies Partial<Analysis>)
  const head = Buffer.from(`${known.slice(0, -1)},`)
  const rest = text.subarray(1)
  response.writeHead(200, { 'content-type': 'application/json', 'content-length': head.length + rest.length })
  response.write(head)
  response.end(rest)
}

function sendLines(
  response: ServerResponse,
  { path: worktree }: WorktreeSession,
  path: string,
  most = Number.POSITIVE_INFINITY,
): void {
  // A character takes at most three bytes, so larger files are refused without reading them.
  const size = attempt(() => statSync(resolve(worktree, path)).size) ?? 0
  const text = size > 3 * most ? undefined : readWorking(worktree, path)
  if (text === undefined || text.length > most) json(response, { error: 'File too large to show.' }, 413)
  else json(response, { path, lines: text.split('\n') })
}

/** Sets the base of a change. Without a ref, the base is chosen automatically again. */
async function pickBase(
  { tracker }: EngineContext,
  response: ServerResponse,
  { id, path }: WorktreeSession,
  ref: string | undefined,
): Promise<void> {
  if (ref && !(await tracker.baseOptions(id)).some((option) => option.ref === ref)) {
    return json(response, { error: 'Not a base this worktree can use.' }, 400)
  }
  tracker.setBase(path, ref || null)
  json(response, { ok: true })
}

function open(response: ServerResponse, { path }: WorktreeSession, { file, line }: Body): void {
  const name = textOrNone(file)
  const place = { file: resolve(path, name ?? ''), line: isLineNumber(line) ? line : undefined }
  if (!contains(path, place.file)) json(response, { error: 'Not a file in this worktree.' }, 400)
  else json(response, { ok: true, editor: openInEditor(path, name ? place : undefined) })
}

const isLineNumber = (value: unknown): value is number => Number.isInteger(value) && (value as number) > 0

/** Maps paths as agents write them to files of the worktree, or to null. */
async function meantFiles(
  change: WorktreeSession,
  written: readonly unknown[],
): Promise<Record<string, string | null>> {
  const files = await workingFiles(change)
  const paths = texts(written, 501, written.length).filter((path) => path !== '')
  const meant = (path: string) =>
    repoFile(path, change.path, files) ?? (path.startsWith('/') ? bySuffix(path, files) : null)
  return Object.fromEntries(paths.slice(0, 200).map((path) => [path, meant(path)]))
}
