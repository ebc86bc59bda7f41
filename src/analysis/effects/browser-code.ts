import { dirname, join } from 'node:path/posix'
import { oncePer } from '../../../common/once.ts'
import type { Run } from '../reading/run.ts'
import { isScript, MARKUP } from '../text/source-files.ts'

const SHOWS =
  /"(?:react-dom|react-native|vue|svelte|preact|solid-js|@angular\/core|@types\/chrome|alpinejs|backbone|bootstrap|htmx\.org|jquery|lit|@hotwired\/\w+)"\s*:/
const BUNDLES =
  /"(?:vite|webpack|parcel|esbuild|rollup|react-scripts|react-native|@angular\/cli|@vue\/cli-service|@rsbuild\/core)"\s*:/
// Their packages also contain code that runs on the server.
const RUNS_ELSEWHERE =
  /"(?:next|nuxt|astro|vike|@nestjs\/core|@sveltejs\/kit|@remix-run\/[\w-]+|@react-router\/(?:node|serve)|@tanstack\/react-start)"\s*:/
// A package at the top of the repository may contain the server, too.
const SERVES =
  /"(?:express|fastify|koa|hono|elysia|restify|polka|connect|ws|socket\.io|@hapi\/hapi|@trpc\/server|apollo-server[\w-]*|pg|mysql2?|mongoose|mongodb|knex|typeorm|sequelize|drizzle-orm|@prisma\/client|better-sqlite3)"\s*:/

// A desktop application may have its window and its program in one package.
const OTHER_LANGUAGE = /\.(?:c|cc|cpp|cs|h|java|kt|php|rb|rs|sh|swift)$/
const FOR_DESKTOP = /(?:^|\/)(?:background|desktop|electron|main|preload)(?:[-.][^/]*)?(?:\/|\.[cm]?[jt]s$)/

const isForBrowser = (manifest: string): boolean =>
  SHOWS.test(manifest) && BUNDLES.test(manifest) && !RUNS_ELSEWHERE.test(manifest)

const isForBoth = (manifest: string): boolean => RUNS_ELSEWHERE.test(manifest) && SERVES.test(manifest)
const isOnlyForBrowser = (manifest: string): boolean => isForBrowser(manifest) && !SERVES.test(manifest)
const isForDesktop = (manifest: string): boolean => /"electron"\s*:/.test(manifest)
const isOnlyForServer = (manifest: string): boolean => SERVES.test(manifest) && !SHOWS.test(manifest)

/** Returns the top folders with components. The others may contain the server, or the scripts that build the client. */
const clientFolders = oncePer(
  (files: Run['workingFiles']) => new Set([...files].flatMap((path) => (MARKUP.test(path) ? topOf(path) : []))),
)
const topOf = (path: string): string => path.slice(0, path.indexOf('/') + 1)

/** `app/client/` next to `app/server/`. Deeper in the code, both may be parts of a library. */
const CLIENT = /^((?:.+\/)?(?:app|src)\/)client\//
const SERVER = /^((?:.+\/)?(?:app|src)\/)server\//
const serverFolders = oncePer(
  (files: Run['workingFiles']) => new Set([...files].flatMap((path) => SERVER.exec(path)?.[1] ?? [])),
)

/** Whether a script is in the client's folder of a package that also has one for the server. */
export const isNextToServer = ({ workingFiles }: Pick<Run, 'workingFiles'>, path: string): boolean =>
  isScript(path) && serverFolders(workingFiles).has(CLIENT.exec(path)?.[1] ?? '')

/** Returns the package.json of the innermost package that contains a file. */
function manifestOf(workingFiles: Run['workingFiles'], path: string): string | undefined {
  for (let folder = dirname(path); folder !== '.'; folder = dirname(folder)) {
    const manifest = join(folder, 'package.json')
    if (workingFiles.has(manifest)) return manifest
  }
  return undefined
}

/** Whether a script is in a package with a client and its server, such as an application with Next.js and a database. */
export function isInFullStack({ workingFiles, known }: Pick<Run, 'workingFiles' | 'known'>, path: string): boolean {
  const manifest = manifestOf(workingFiles, path)
  return manifest !== undefined && known(manifest, isForBoth)
}

/** Whether a script is in the package of a server without a client. */
export function isServerCode({ workingFiles, known }: Pick<Run, 'workingFiles' | 'known'>, path: string): boolean {
  const manifest = manifestOf(workingFiles, path) ?? 'package.json'
  return isScript(path) && workingFiles.has(manifest) && known(manifest, isOnlyForServer)
}

/** Whether a script is in the package of a web client. */
export function isBrowserCode({ workingFiles, known }: Pick<Run, 'workingFiles' | 'known'>, path: string): boolean {
  if (!isScript(path) || OTHER_LANGUAGE.test(path)) return false
  const own = manifestOf(workingFiles, path)
  const manifest = own ?? 'package.json'
  if (FOR_DESKTOP.test(path) && workingFiles.has(manifest) && known(manifest, isForDesktop)) return false
  if (own) return known(own, isOnlyForBrowser)
  return (
    (/^(?:src|client|frontend)\//.test(path) || (path.includes('/') && clientFolders(workingFiles).has(topOf(path)))) &&
    workingFiles.has('package.json') &&
    known('package.json', isOnlyForBrowser)
  )
}
