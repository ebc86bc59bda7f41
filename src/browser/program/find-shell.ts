import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { namesIn } from '../../base/files/folders.ts'
import { home } from '../../base/state/home.ts'

const REVISION = 'chromium_headless_shell-'

/** Path of the program in an installation, by system. */
const PROGRAMS = [
  'chrome-headless-shell-mac-arm64/chrome-headless-shell',
  'chrome-headless-shell-mac-x64/chrome-headless-shell',
  'chrome-headless-shell-linux64/chrome-headless-shell',
  'chrome-linux/headless_shell',
]

/** Where version managers install Node.js. */
const VERSIONS = ['.nvm/versions/node', '.fnm/node-versions', 'Library/Application Support/fnm/node-versions']

/** Where Quillo installs the headless shell. */
export const installRoot = (): string => home('browser')

/** Returns the headless shell that Quillo installed, or else that of another tool. Ignores incomplete installations. */
export function findBrowser(): string | undefined {
  const roots = [
    installRoot(),
    process.env.PLAYWRIGHT_BROWSERS_PATH,
    join(homedir(), 'Library/Caches/ms-playwright'),
    join(homedir(), '.cache/ms-playwright'),
  ]
  return roots
    .flatMap((root) => (root ? revisionsIn(root) : []))
    .filter((folder) => existsSync(join(folder, 'INSTALLATION_COMPLETE')))
    .flatMap((folder) => PROGRAMS.map((program) => join(folder, program)))
    .find((program) => existsSync(program))
}

/** Returns the folder with `npx`. Also searches common places, since the engine may run without the shell's `PATH`. */
export function findNpx(): string | undefined {
  const atHome = (path: string) => join(homedir(), path)
  const folders = [
    ...(process.env.PATH ?? '').split(delimiter).filter(Boolean),
    '/opt/homebrew/bin',
    '/usr/local/bin',
    atHome('.volta/bin'),
    atHome('.local/bin'),
  ]
  const hasNpx = (folder: string) => existsSync(join(folder, 'npx'))
  return folders.find(hasNpx) ?? VERSIONS.map(atHome).flatMap(versionsIn).find(hasNpx)
}

/** Newest first. */
function revisionsIn(root: string): string[] {
  const number = (name: string) => Number(name.slice(REVISION.length).split('-')[0]) || 0
  return namesIn(root)
    .filter((name) => name.startsWith(REVISION))
    .sort((a, b) => number(b) - number(a))
    .map((name) => join(root, name))
}

const versionsIn = (root: string): string[] =>
  namesIn(root).flatMap((version) => [join(root, version, 'bin'), join(root, version, 'installation/bin')])
