import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { basename, dirname } from 'node:path/posix'
import { parseListing } from '../run/listing.ts'
import { git } from '../run/run-git.ts'
import { gitFolder } from '../worktree/git-folder.ts'
import { textsAt } from './texts-at.ts'

// The length of a command is limited.
const PATHS_AT_ONCE = 200

export interface Since {
  base: string
  changed: readonly string[]
}

/** Returns the paths that have an attribute. The change's own edits of `.gitattributes` don't count. */
export async function pathsWith(
  repo: string,
  attribute: string,
  paths: readonly string[],
  since: Since,
): Promise<Set<string>> {
  const own = since.changed.filter((path) => basename(path) === '.gitattributes')
  if (own.length === 0) return askFor(repo, [], attribute, paths)
  // Contains the edited `.gitattributes` files as they were at the base. Git reads the others from its index.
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
    for (const path of parseSet(await git(folder, args, { onFailure: 'empty' }))) found.add(path)
  }
  return found
}

/** Parses the output of `git check-attr -z`: path, attribute and value of each file. */
export function parseSet(text: string): string[] {
  const fields = parseListing(text)
  return fields.filter((_, at) => at % 3 === 0 && ['set', 'true'].includes(fields[at + 2]!))
}
