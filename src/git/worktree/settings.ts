import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { stateIn } from '../../base/files/file-state.ts'
import { gitSync } from '../run/run-git.ts'
import { gitFolder, sharedFolder } from './git-folder.ts'

export interface Settings {
  /** By name, as git prints it. The last of several values counts. */
  values: ReadonlyMap<string, string>
  /** Changes with every setting that affects diffs. */
  ofDiffs: string
}

interface Known {
  settings: Settings
  files: readonly string[]
  states: string
}

/** By worktree, or by the repository's shared git folder if the settings apply to all worktrees. */
const known = new Map<string, Known>()

/** Cached until one of the files with settings changes. */
export function settingsOf(worktree: string): Settings {
  const own = gitFolder(worktree)
  const shared = sharedFolder(own)
  const before = known.get(worktree) ?? known.get(shared)
  if (before && statesOf(before.files) === before.states) return before.settings
  const { settings, files: listed } = parseSettings(
    gitSync(worktree, ['config', '--list', '--show-origin', '--includes', '-z'], { onFailure: 'output' }),
  )
  // Some settings apply only to one worktree, or to one branch; `HEAD` contains the current one.
  const names = [...settings.values.keys()]
  const isOwn = names.some((name) => name === 'extensions.worktreeconfig' || name.startsWith('includeif.'))
  const ownFiles = isOwn ? [join(own, 'config.worktree'), join(own, 'HEAD')] : []
  const files = [...new Set([...usualFiles(shared), ...ownFiles, ...listed.map((file) => resolve(worktree, file))])]
  const states = statesOf(files)
  known.delete(worktree)
  if (states !== undefined) known.set(isOwn ? worktree : shared, { settings, files, states })
  return settings
}

/**
 * Parses the output of `git config --list --show-origin -z`: an origin, then a name with its value on the next line.
 */
export function parseSettings(text: string): { settings: Settings; files: string[] } {
  const fields = text.split('\0')
  const values = new Map<string, string>()
  const files = new Set<string>()
  const hash = createHash('sha1')
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const entry = fields[at + 1]!
    const [name = ''] = entry.split('\n', 1)
    values.set(name, entry.slice(name.length + 1))
    if (fields[at]!.startsWith('file:')) files.add(fields[at]!.slice('file:'.length))
    if (/^(?:core|diff|filter|attr)\./.test(name)) hash.update(`${entry}\0`)
  }
  return { settings: { values, ofDiffs: hash.digest('base64') }, files: [...files] }
}

/** Files that may be created later. */
const usualFiles = (shared: string): string[] => [
  join(shared, 'config'),
  join(homedir(), '.gitconfig'),
  join(settingsFolder(), 'config'),
]

export const settingsFolder = (): string => join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'git')

/** Returns undefined if a file changed so recently that another change could go unnoticed. */
function statesOf(files: readonly string[]): string | undefined {
  const states: string[] = []
  for (const file of files) {
    const stat = statSync(file, { bigint: true, throwIfNoEntry: false })
    const state = stat ? stateIn(stat) : 'none'
    if (state === undefined) return undefined
    states.push(state)
  }
  return states.join('\n')
}
