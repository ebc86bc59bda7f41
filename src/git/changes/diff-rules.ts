import { homedir } from 'node:os'
import { join } from 'node:path'
import { dirname } from 'node:path/posix'
import { attempt } from '../../../common/attempt.ts'
import { createFileMemo } from '../../base/files/file-memo.ts'
import { fileStamp } from '../../base/files/paths.ts'
import { textHash } from '../../base/text-hash.ts'
import { readWorking } from '../files/working-files.ts'
import { gitFolder, sharedFolder } from '../worktree/git-folder.ts'
import { settingsFolder, settingsOf } from '../worktree/settings.ts'
import type { Change } from './change.ts'

const ATTRIBUTES = '.gitattributes'
const hashes = createFileMemo<string>(2000)

/**
 * Returns a function that maps a path to a key for all settings and attributes that affect its diff. With equal keys,
 * the diffs of equal contents are equal. `changes` must contain all changes of the worktree.
 */
export function diffRules(worktree: string, changes: readonly Change[]): (path: string) => string {
  const byFolder = new Map([['.', rulesForAll(worktree, changes) + attributesIn(worktree, '.')]])
  const ofFolder = (folder: string): string => {
    const known = byFolder.get(folder) ?? ofFolder(dirname(folder)) + attributesIn(worktree, folder)
    byFolder.set(folder, known)
    return known
  }
  return (path) => ofFolder(dirname(path))
}

function rulesForAll(worktree: string, changes: readonly Change[]): string {
  const { ofDiffs, values } = settingsOf(worktree)
  const own = gitFolder(worktree)
  const files = [
    values.get('core.attributesfile')?.replace(/^~(?=\/)/, homedir()) ?? join(settingsFolder(), 'attributes'),
    '/etc/gitattributes',
    join(sharedFolder(own), 'info/attributes'),
  ]
  // Git reads a `.gitattributes` file from the index if it is missing in the worktree.
  const isPartial =
    values.get('core.sparsecheckout') === 'true' ||
    changes.some(({ status, path }) => status === 'D' && path.endsWith(ATTRIBUTES))
  if (isPartial) files.push(join(own, 'index'))
  return textHash([ofDiffs, ...files.map(fileStamp)].join())
}

function attributesIn(worktree: string, folder: string): string {
  const path = join(folder, ATTRIBUTES)
  // Git ignores the file, too, if it is a symbolic link that leads nowhere.
  const hash = attempt(() => hashes(join(worktree, path), () => textHash(readWorking(worktree, path))))
  return hash === undefined ? '' : `${folder}:${hash}`
}
