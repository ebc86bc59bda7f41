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
import { Refused } from '../../base/refused.ts'
import { readWorking } from '../../git/files/working-files.ts'
import { sinceViewed } from '../../work/change/viewed-files.ts'
import type { AnalyzedSession, WorktreeSession } from '../../work/change/worktree-session.ts'
import { texts } from '../requests/http.ts'
import { type ChangeRoutes, DONE, SENT } from '../requests/route.ts'

/** In characters. */
const MAX_SOURCE = 2_000_000

/** A change's analysis, and the code of its worktree. */
export const codeRoutes = {
  'GET /api/analysis'({ engine, response, change }) {
    sendAnalysis(response, change, engine.agentCommand)
    return SENT
  },

  'GET /api/base-options': async ({ engine, change }) => ({
    options: await engine.tracker.baseOptions(change.id),
    picked: change.basePicked,
  }),

  /** Without a ref, the base is chosen automatically again. */
  async 'POST /api/base'({ engine: { tracker }, change: { id, path }, body }) {
    const ref = textOrNone(body.ref)
    if (ref && !(await tracker.baseOptions(id)).some((option) => option.ref === ref)) {
      throw new Refused('Not a base this worktree can use.')
    }
    tracker.setBase(path, ref || null)
    return DONE
  },

  'GET /api/since': ({ change, query: { path = '' } }) => sinceViewed(change, path),

  'GET /api/definition': async ({ change, query: { path = '', name, text, module } }) => ({
    definition: await findDefinition(change, {
      file: path,
      name: name || undefined,
      text: text || undefined,
      module: module || undefined,
    }),
  }),

  'GET /api/file'({ change, query: { path = '' } }) {
    const isShown = change.analysis.files.some((file) => file.path === path && file.status !== 'deleted')
    if (!isShown) throw new Refused('Not a file in this diff.', 404)
    return linesOf(change, path)
  },

  async 'GET /api/source'({ change, query: { path = '' } }) {
    if (!(await workingFiles(change)).has(path)) throw new Refused('Not a file in this worktree.', 404)
    return linesOf(change, path, MAX_SOURCE)
  },

  'POST /api/open'({ change: { path }, body: { file, line } }) {
    const name = textOrNone(file)
    const place = { file: resolve(path, name ?? ''), line: isLineNumber(line) ? line : undefined }
    if (!contains(path, place.file)) throw new Refused('Not a file in this worktree.')
    return { ok: true, editor: openInEditor(path, name ? place : undefined) }
  },

  'POST /api/refs': async ({ change, body: { paths } }) => ({ paths: await meantFiles(change, asList(paths)) }),
} satisfies ChangeRoutes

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

function linesOf({ path: worktree }: WorktreeSession, path: string, most = Number.POSITIVE_INFINITY) {
  // A character takes at most three bytes, so larger files are refused without reading them.
  const size = attempt(() => statSync(resolve(worktree, path)).size) ?? 0
  const text = size > 3 * most ? undefined : readWorking(worktree, path)
  if (text === undefined || text.length > most) throw new Refused('File too large to show.', 413)
  return { path, lines: text.split('\n') }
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
