import type { FileTreeFolder } from './tree-model.ts'

/** Stands for the folder of generated files, which is none on disk. */
export const GENERATED_GROUP = '\0generated'

export interface FolderRow {
  /** What `treeCursor` has for it. */
  key: string
  folder: string
  name: string
  depth: number
  open: boolean
}

export interface FileRow {
  key: string
  file: string
  depth: number
  generated: boolean
}

export type TreeRow = FolderRow | FileRow

const { compare } = new Intl.Collator()

export interface TreeShape {
  top: FileTreeFolder
  /** Paths of generated files. */
  generated: readonly string[]
  open: ReadonlySet<string>
  /** Places in the review order, when files are sorted by it. */
  places: ReadonlyMap<string, number> | null
}

/** The rows of the tree as they stand under each other. */
export function treeRows({ top, generated, open, places }: TreeShape): TreeRow[] {
  const rows: TreeRow[] = []
  const addFile = (file: string, depth: number, isGenerated = false) =>
    rows.push({ key: file, file, depth, generated: isGenerated })
  const addFolder = (folder: string, name: string, depth: number) => {
    rows.push({ key: `dir:${folder}`, folder, name, depth, open: open.has(folder) })
    return open.has(folder)
  }
  const addContent = ({ dirs, files }: FileTreeFolder, depth: number) => {
    for (const folder of [...dirs.values()].sort((a, b) => compare(a.name, b.name))) {
      if (addFolder(folder.path, folder.name, depth)) addContent(folder, depth + 1)
    }
    for (const file of sorted(files, places)) addFile(file, depth)
  }
  addContent(top, 0)
  if (generated.length && addFolder(GENERATED_GROUP, `Generated · ${generated.length}`, 0)) {
    for (const file of [...generated].sort()) addFile(file, 1, true)
  }
  return rows
}

/** What has no place in the review order stays as it was, after the others. */
function sorted(files: readonly string[], places: TreeShape['places']): string[] {
  if (!places) return [...files].sort(compare)
  const place = (file: string) => places.get(file) ?? Number.MAX_SAFE_INTEGER
  return [...files].sort((a, b) => place(a) - place(b))
}

/** How far a row is moved in, in pixels. */
export function indentOf(depth: number): number {
  return 12 + 12 * Math.min(depth, 3) + 8 * Math.max(0, depth - 3)
}

/** What a key does in the tree: the cursor goes to a row, or the current row is opened or folded. */
export type TreeMove = { to: number } | 'open' | 'fold'

export function treeMove(rows: readonly TreeRow[], at: number, key: string): TreeMove {
  const row = rows[at]!
  const isFolder = 'folder' in row
  const next = { to: Math.min(at + 1, rows.length - 1) }
  if (key === 'Enter') return isFolder ? 'fold' : 'open'
  if (key === 'ArrowRight') return isFolder && !row.open ? 'fold' : next
  if (key === 'ArrowLeft') {
    if (isFolder && row.open) return 'fold'
    const parent = rows.findLastIndex((other, place) => place < at && 'folder' in other && other.depth < row.depth)
    return { to: parent < 0 ? at : parent }
  }
  return key === 'j' || key === 'ArrowDown' ? next : { to: Math.max(0, at - 1) }
}
