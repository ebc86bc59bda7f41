import { compareNames } from '../../../kit/pieces/text.ts'
import type { FileTreeFolder } from './tree-model.ts'

/** Identifies the group of generated files, which isn't a real folder. */
export const GENERATED_GROUP = '\0generated'

export interface FolderRow {
  /** The value of `treeCursor` for this row. */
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

export interface TreeShape {
  top: FileTreeFolder
  generated: readonly string[]
  open: ReadonlySet<string>
  /** Positions in the review order by path, or null to sort by name. */
  places: ReadonlyMap<string, number> | null
}

/** Returns the visible rows of the tree from top to bottom. */
export function treeRows({ top, generated, open, places }: TreeShape): TreeRow[] {
  const rows: TreeRow[] = []
  const addFile = (file: string, depth: number, isGenerated = false) =>
    rows.push({ key: file, file, depth, generated: isGenerated })
  const addFolder = (folder: string, name: string, depth: number) => {
    rows.push({ key: `dir:${folder}`, folder, name, depth, open: open.has(folder) })
    return open.has(folder)
  }
  const addContent = ({ dirs, files }: FileTreeFolder, depth: number) => {
    for (const folder of [...dirs.values()].sort((a, b) => compareNames(a.name, b.name))) {
      if (addFolder(folder.path, folder.name, depth)) addContent(folder, depth + 1)
    }
    for (const file of sorted(files, places)) addFile(file, depth)
  }
  addContent(top, 0)
  if (generated.length && addFolder(GENERATED_GROUP, `Generated · ${generated.length}`, 0)) {
    for (const file of [...generated].sort(compareNames)) addFile(file, 1, true)
  }
  return rows
}

/** Files that aren't in the review order come last and keep their order. */
function sorted(files: readonly string[], places: TreeShape['places']): string[] {
  if (!places) return [...files].sort(compareNames)
  const place = (file: string) => places.get(file) ?? Number.MAX_SAFE_INTEGER
  return [...files].sort((a, b) => place(a) - place(b))
}

/** Returns the indentation of a row in pixels. */
export function indentOf(depth: number): number {
  return 12 + 12 * Math.min(depth, 3) + 8 * Math.max(0, depth - 3)
}

/** The effect of a key: move the cursor to a row, open the current file, or fold or unfold the current folder. */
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
