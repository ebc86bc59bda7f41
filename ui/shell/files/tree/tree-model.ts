/** A folder of the tree. A chain of folders that contain nothing else is merged into one, with a combined name. */
export interface FileTreeFolder {
  name: string
  /** The path of the last folder in the chain. */
  path: string
  /** By the name of the first folder in each chain. */
  dirs: Map<string, FileTreeFolder>
  /** The full paths of the files directly in the folder. */
  files: string[]
}

/** Builds the tree below the folder that all files have in common. */
export function buildFileTree(paths: readonly string[]): { top: FileTreeFolder; common: string } {
  const root = newFolder('', '')
  for (const path of paths) folderOf(root, path).files.push(path)
  const { path, dirs, files } = endOfChain(root)
  return { top: { name: '', path, dirs: mergedAll(dirs), files }, common: path }
}

function newFolder(name: string, path: string): FileTreeFolder {
  return { name, path, dirs: new Map(), files: [] }
}

function folderOf(root: FileTreeFolder, file: string): FileTreeFolder {
  let folder = root
  for (const name of file.split('/').slice(0, -1)) {
    let next = folder.dirs.get(name)
    if (!next) {
      next = newFolder(name, folder.path ? `${folder.path}/${name}` : name)
      folder.dirs.set(name, next)
    }
    folder = next
  }
  return folder
}

function endOfChain(start: FileTreeFolder): FileTreeFolder {
  let folder = start
  while (folder.files.length === 0 && folder.dirs.size === 1) folder = folder.dirs.values().next().value!
  return folder
}

function mergedAll(dirs: FileTreeFolder['dirs']): FileTreeFolder['dirs'] {
  return new Map([...dirs].map(([key, folder]) => [key, merged(folder)]))
}

function merged(folder: FileTreeFolder): FileTreeFolder {
  const { path, dirs, files } = endOfChain(folder)
  const name = folder.name + path.slice(folder.path.length)
  return { name, path, dirs: mergedAll(dirs), files }
}

/** Yields every folder below this one with its depth, starting at 0. */
export function* foldersUnder(top: FileTreeFolder, depth = 0): Generator<[path: string, depth: number]> {
  for (const folder of top.dirs.values()) {
    yield [folder.path, depth]
    yield* foldersUnder(folder, depth + 1)
  }
}

/** Returns all parent folders of these files. */
export function foldersAbove(files: Iterable<string>): Set<string> {
  const folders = new Set<string>()
  for (const file of files) {
    for (let end = file.lastIndexOf('/'); end > 0; end = file.lastIndexOf('/', end - 1)) {
      const folder = file.slice(0, end)
      // An earlier file has added its parents.
      if (folders.has(folder)) break
      folders.add(folder)
    }
  }
  return folders
}
