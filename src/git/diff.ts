import { lstatSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import type { DiffFile, DiffHunk } from '../../common/records/diff.ts'
import { parseListing } from './listing.ts'
import { isKeptByUs } from './own-folder.ts'
import { safeRevision } from './refs.ts'
import { git } from './run-git.ts'

// As much as we take of git's own diffs. A log or dump of some hundred megabytes, line by line, keeps the engine busy for
// minutes and fills the memory.
const MAX_UNTRACKED = 64 * 1024 * 1024

/** A worktree's whole change since `base`, committed or not, untracked text files included; throws git's failure. */
export function readDiff(repo: string, base: string): DiffFile[] {
  const files = parseUnifiedDiff(diffAgainst(repo, safeRevision(base))).filter(({ path }) => !isKeptByUs(path))
  for (const path of parseListing(git(repo, ['ls-files', '--others', '--exclude-standard', '-z']))) {
    const text = isKeptByUs(path) ? null : untrackedText(join(repo, path))
    if (text !== null) files.push(untrackedFile(path, text))
  }
  return files
}

/** Reads the text that `git diff` prints. */
export function parseUnifiedDiff(text: string): DiffFile[] {
  const files: DiffFile[] = []
  let file: DiffFile | undefined
  let hunk: DiffHunk | undefined
  let oldNo = 0
  let newNo = 0
  for (const line of text.split('\n')) {
    // Inside a hunk the first character alone decides: a removed SQL comment looks like a file header.
    const mark = hunk && line[0]
    if (file && hunk && mark === '+') {
      hunk.lines.push({ t: '+', text: line.slice(1), newNo: newNo++ })
      file.added++
    } else if (file && hunk && mark === '-') {
      hunk.lines.push({ t: '-', text: line.slice(1), oldNo: oldNo++ })
      file.removed++
    } else if (hunk && mark === ' ') {
      hunk.lines.push({ t: ' ', text: line.slice(1), oldNo: oldNo++, newNo: newNo++ })
    } else if (line.startsWith('diff --git ')) {
      file = fileOf(line)
      hunk = undefined
      files.push(file)
    } else if (file && line.startsWith('@@')) {
      const next = hunkOf(line)
      if (!next) continue
      hunk = next
      oldNo = hunk.oldStart
      newNo = hunk.newStart
      file.hunks.push(hunk)
    } else if (file) {
      if (line.startsWith('new file mode')) file.status = 'added'
      else if (line.startsWith('deleted file mode')) file.status = 'deleted'
      else if (line.startsWith('rename from ')) file.status = 'renamed'
      else if (line.startsWith('Binary files')) file.binary = true
    }
  }
  return files
}

function fileOf(header: string): DiffFile {
  // Git quotes names with tabs, quotes and the like; such a header is kept whole.
  const [, oldPath = null, path = header] = /^diff --git a\/(.+) b\/(.+)$/s.exec(header) ?? []
  return { path, oldPath, status: 'modified', hunks: [], added: 0, removed: 0 }
}

function hunkOf(header: string): DiffHunk | null {
  const match = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/.exec(header)
  return match && { header, oldStart: Number(match[1]), newStart: Number(match[2]), lines: [] }
}

function diffAgainst(repo: string, base: string): string {
  const diff = (revision: string) =>
    git(repo, ['diff', '--no-color', '--no-ext-diff', '--no-textconv', '-U3', '-M', revision, '--'])
  try {
    return diff(base)
  } catch (error) {
    const unborn = base === 'HEAD' && !git(repo, ['rev-parse', '--verify', '--quiet', 'HEAD'], { allowFail: true })
    if (!unborn) throw error
    // The empty tree's id depends on how the repository hashes; git gets no input here, and that is its content.
    return diff(git(repo, ['hash-object', '-t', 'tree', '--stdin']).trim())
  }
}

/** The text of an untracked file, null when it has none to show; of a link, where it points, as git would store it. */
function untrackedText(file: string): string | null {
  try {
    const stat = lstatSync(file)
    if (stat.isSymbolicLink()) return readlinkSync(file)
    if (!stat.isFile() || stat.size > MAX_UNTRACKED) return null
    const bytes = readFileSync(file)
    return bytes.includes(0) ? null : bytes.toString()
  } catch {
    return null
  }
}

function untrackedFile(path: string, text: string): DiffFile {
  const lines = text.replace(/\n$/, '').split('\n')
  const hunk: DiffHunk = {
    header: `@@ -0,0 +1,${lines.length} @@`,
    oldStart: 0,
    newStart: 1,
    lines: lines.map((line, at) => ({ t: '+', text: line, newNo: at + 1 })),
  }
  return { path, oldPath: null, status: 'added', hunks: [hunk], added: lines.length, removed: 0, untracked: true }
}
