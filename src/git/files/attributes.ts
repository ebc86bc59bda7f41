import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { basename, dirname } from 'node:path/posix'
import { parseListing } from '../run/listing.ts'
import { gitOrEmpty } from '../run/run-git.ts'
import { gitFolder } from '../worktree/git-folder.ts'
import { textsAt } from './texts-at.ts'

// A command can take only so many.
const PATHS_AT_ONCE = 200

/** What a change is compared with, and the paths of its files. */
export interface Since {
  base: string
  changed: readonly string[]
}

/**
 * Those of the paths for which the repository sets an attribute; none when git can't tell. What a change says of its own files
 * doesn't count.
 */
export async function pathsWith(
  repo: string,
  attribute: string,
  paths: readonly string[],
  since: Since,
): Promise<Set<string>> {
  const own = since.changed.filter((path) => basename(path) === '.gitattributes')
  if (own.length === 0) return askFor(repo, [], attribute, paths)
  // Git takes those that aren't in the worktree from its index.
  const before = mkdtempSync(join(tmpdir(), 'quillmap-attributes-'))
  try {
    const texts = textsAt(repo, since.base, own)
    for (const path of own) {
      mkdirSync(join(before, dirname(path)), { recursive: true })
      writeFileSync(join(before, path), texts.get(path) ?? '')
    }
    return await askFor(before, ['--git-dir', gitFolder(repo), '--work-tree', before], attribute, paths)
  } finally {
    rmSync(before, { recursive: true, force: true })
  }
}

async function askFor(folder: string, where: readonly string[], attribute: string, paths: readonly string[]) {
  const found = new Set<string>()
  for (let at = 0; at < paths.length; at += PATHS_AT_ONCE) {
    const args = [...where, 'check-attr', '-z', attribute, '--', ...paths.slice(at, at + PATHS_AT_ONCE)]
    for (const path of parseSet(await gitOrEmpty(folder, args))) found.add(path)
  }
  return found
}

/** Reads what `git check-attr -z` prints for one attribute: each path with the attribute's name and value. */
export function parseSet(text: string): string[] {
  const fields = parseListing(text)
  return fields.filter((_, at) => at % 3 === 0 && ['set', 'true'].includes(fields[at + 2]!))
}
