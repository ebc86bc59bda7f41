/** A folder as the tree shows it. A chain of folders with nothing else in them is one, named by all of them. */
export interface FileTreeFolder {
  name: string
  /** Of the last folder of the chain. */
  path: string
  /** By the first name of each. */
  dirs: Map<string, FileTreeFolder>
  /** Whole paths of the files directly in it. */
  files: string[]
}

/** The tree of some files. It begins under the folder that all of them have in common. */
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

/** Every folder under this one, with how deep it lies: the first level is 0. */
export function* foldersUnder(top: FileTreeFolder, depth = 0): Generator<[path: string, depth: number]> {
  for (const folder of top.dirs.values()) {
    yield [folder.path, depth]
    yield* foldersUnder(folder, depth + 1)
  }
}

/** All folders that these files lie in, at whatever depth. */
export function foldersAbove(files: Iterable<string>): Set<string> {
  const folders = new Set<string>()
  for (const file of files) {
    for (let end = file.lastIndexOf('/'); end > 0; end = file.lastIndexOf('/', end - 1)) {
      const folder = file.slice(0, end)
      // The ones above it came with another file.
      if (folders.has(folder)) break
      folders.add(folder)
    }
  }
  return folders
}
