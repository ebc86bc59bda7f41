import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { basename, dirname } from 'node:path/posix'
import type { Analysis } from '../../../common/records/analysis.ts'
import { pathsWith } from '../../git/files/attributes.ts'
import { textsAt } from '../../git/files/texts-at.ts'
import { quoted } from '../../packs/contract.ts'
import { headOf, readText } from './worktree-text.ts'

const README_CHARS = 4000

// Modules that consist of one long literal, such as a schema or type data.
const LITERAL_MODULE = /\.[cm]?[jt]s$/
const OPENS_LITERAL = /^export\s+(?:const\s+[\w$]+\s*=|default)\s*(?:\/\*\s*\w+\s*\*\/\s*)?[`[{]\s*$/
const LONG = 1000

/**
 * Returns files that the repository marks as generated, and modules of one literal. The marks are read as they were
 * before the change, which could otherwise hide its own code.
 */
export async function generatedFiles(
  worktree: string,
  paths: readonly string[],
  { base, files }: Pick<Analysis, 'base' | 'files'>,
): Promise<Set<string>> {
  if (!worktree || paths.length === 0) return new Set()
  const changed = files.map(({ path }) => path)
  const found = await pathsWith(worktree, 'linguist-generated', paths, { base, changed })
  const readmes = textsAt(
    worktree,
    base,
    changed.filter((path) => basename(path) === 'README.md'),
  )
  const readmeOf = (folder: string) => {
    const path = join(folder, 'README.md')
    const text = readmes.get(path) ?? (changed.includes(path) ? '' : readText(worktree, path))
    readmes.set(path, text)
    return text.slice(0, README_CHARS)
  }
  for (const path of paths) {
    if (saysGenerated(readmeOf(packageOf(worktree, path)), path) || isLongLiteral(worktree, path)) found.add(path)
  }
  return found
}

function packageOf(worktree: string, path: string): string {
  let folder = dirname(path)
  while (folder !== '.' && !existsSync(join(worktree, folder, 'package.json'))) folder = dirname(folder)
  return folder
}

function saysGenerated(readme: string, path: string): boolean {
  if (!/generated/i.test(readme)) return false
  const name = `(?<![\\w.-])\`?${quoted(basename(path))}\`?`
  return new RegExp(`(?:this file|${name}) (?:is|are) (?:auto-?)?generated`, 'i').test(readme)
}

function isLongLiteral(worktree: string, path: string): boolean {
  if (!LITERAL_MODULE.test(path)) return false
  const [first = ''] = headOf(worktree, path).split('\n', 1)
  return OPENS_LITERAL.test(first) && readText(worktree, path).split('\n').length > LONG
}
