import { oncePer } from '../../../common/once.ts'
import { createDetacher } from '../../base/detached.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { textHash } from '../../base/text-hash.ts'
import type { Declared, FileList, FunctionRef, LanguageReader } from '../contract.ts'
import { ofLastText } from '../shared/last-text.ts'
import { pythonApp } from './examples/app.ts'
import { given, provided, types } from './names.ts'

type ImportedName = { name: string; local: string }
type PythonImport = { spec: string; typeOnly: boolean; names: ImportedName[] }

const MODULE = '*module'

const linesOf = (text: string) => text.split(text.includes('\r') ? /\r?\n/ : '\n')
const withoutComment = (line: string) => line.replace(/#.*/, '')

function declared(text: string, form: RegExp): Declared[] {
  return linesOf(text).flatMap((line, index) => {
    const match = form.exec(line)
    return match ? [{ name: match[1] ?? match[2] ?? '', line: index + 1 }] : []
  })
}

const DEFINITION = /^([ \t]*)(?:(class)|(?:async\s+)?def)\s+(\w+)/

/**
 * Returns all functions, except for local ones whose name occurs again: calls elsewhere mean another one, and their code
 * belongs to the function around them.
 */
function functionsIn(text: string): Declared[] {
  const all = declared(text, /^\s*(?:async\s+)?def\s+(\w+)\s*\(/)
  const seen = new Set<string>()
  const repeated = new Set<string>()
  for (const { name } of all) (seen.has(name) ? repeated : seen).add(name)
  if (repeated.size === 0) return all
  const lines = linesOf(text)
  const local = new Set<number>()
  const around: { indent: number; isClass: boolean }[] = []
  for (const [index, line] of lines.entries()) {
    const [, space, keyword, name = ''] = DEFINITION.exec(line) ?? []
    if (space === undefined) continue
    while (around.length > 0 && around.at(-1)!.indent >= space.length) around.pop()
    const isLocal = around.at(-1)?.isClass === false
    // A decorator may register the function.
    if (isLocal && repeated.has(name) && !/^\s*[@)]/.test(lines[index - 1] ?? '')) local.add(index + 1)
    around.push({ indent: space.length, isClass: keyword !== undefined })
  }
  return all.filter(({ line }) => !local.has(line))
}

function bound(list: string): ImportedName[] {
  return list.split(',').flatMap((piece) => {
    const [name = '', local = name] = piece.trim().split(/\s+as\s+/)
    return name ? [{ name, local }] : []
  })
}

/** Parses `app.models, os as system`. */
const plainImports = (list: string): Omit<PythonImport, 'typeOnly'>[] =>
  bound(list).map(({ name: spec, local }) => ({
    spec,
    names: [{ name: MODULE, local: local === spec ? firstPart(spec) : local }],
  }))

function readImports(text: string): PythonImport[] {
  const found: PythonImport[] = []
  const lines = linesOf(text)
  let typeBlock: number | undefined
  for (let index = 0; index < lines.length; index++) {
    const line = lines[index] ?? ''
    const indent = line.search(/\S/)
    if (typeBlock !== undefined && indent !== -1 && indent <= typeBlock) typeBlock = undefined
    if (/^\s*if\s+(?:typing\.)?TYPE_CHECKING\s*:/.test(line)) {
      typeBlock = indent
      continue
    }
    const [, spec, keyword, rest = ''] = /^\s*(?:from\s+([\w.]+)\s+)?(import)\s+(.*)/.exec(line) ?? []
    if (!keyword) continue
    const typeOnly = typeBlock !== undefined
    let part = withoutComment(rest)
    if (!spec) {
      found.push(...plainImports(part).map((statement) => ({ ...statement, typeOnly })))
      continue
    }
    const list = [part]
    const isOpen = () => (list[0]!.includes('(') ? !part.includes(')') : /\\\s*$/.test(part))
    while (isOpen() && index + 1 < lines.length) {
      part = withoutComment(lines[++index] ?? '')
      list.push(part)
    }
    found.push({ spec, typeOnly, names: bound(list.join(' ').replace(/[()\\]/g, '')) })
  }
  return found
}

const firstPart = (spec: string) => spec.split('.')[0] ?? ''
const submodule = (spec: string, name: string) => (spec.endsWith('.') ? spec + name : `${spec}.${name}`)
/** Such a module contains the class, and its package exports it by the same name. */
const isNamedForClass = (name: string) => /^[A-Z]\w*[a-z]/.test(name)
const onesByName = ({ names }: PythonImport) => names.filter(({ name }) => name !== MODULE && name !== '*')
/** Returns the modules that a statement may import. */
const modulesIn = (statement: PythonImport): string[] => [
  ...(/[^.]/.test(statement.spec) ? [statement.spec] : []),
  ...onesByName(statement).map(({ name }) => submodule(statement.spec, name)),
]

function fileIn(folders: readonly string[], module: readonly string[], files: FileList): string | undefined {
  const base = [...folders, ...module].join('/')
  if (!base) return undefined
  // Python prefers the package.
  return [`${base}/__init__.py`, `${base}.py`].find((path) => files.has(path))
}

// Several functions need the imports of the same text. By hash, because a text takes far more memory than its imports.
const importsOf = new LruCache<PythonImport[]>(4 * 1024 * 1024)
const SIZE_OF_IMPORT = 200

const importsIn = ofLastText((text): PythonImport[] => {
  const hash = textHash(text)
  const known = importsOf.get(hash)
  if (known) return known
  const found = createDetacher()(readImports(text))
  return importsOf.keep(hash, found, SIZE_OF_IMPORT * found.length)
})

/** By folder and specifier. */
const modulesAmong = new WeakMap<FileList, Map<string, string | undefined>>()

function resolve(path: string, spec: string, files: FileList): string | undefined {
  const modules = modulesAmong.get(files) ?? new Map<string, string | undefined>()
  modulesAmong.set(files, modules)
  const key = `${path.slice(0, path.lastIndexOf('/') + 1)}\0${spec}`
  if (!modules.has(key)) modules.set(key, moduleAt(path, spec, files))
  return modules.get(key)
}

/** Returns the names of all Python modules and folders. Most imported packages aren't among them. */
const moduleNames = oncePer((files: FileList) => {
  const names = new Set<string>()
  const folders = new Set<string>()
  for (const path of files) {
    if (!path.endsWith('.py')) continue
    const end = path.lastIndexOf('/')
    names.add(path.slice(end + 1, -'.py'.length))
    folders.add(path.slice(0, Math.max(0, end)))
  }
  for (const folder of folders) for (const name of folder.split('/')) names.add(name)
  return names
})

/** Returns the folders that contain a package which isn't part of another one, by its name. */
const packageFolders = oncePer((files: FileList) => {
  const found = new Map<string, string[][]>()
  for (const path of files) {
    if (!path.endsWith('/__init__.py')) continue
    const folders = path.split('/').slice(0, -1)
    const name = folders.pop()!
    if (files.has([...folders, '__init__.py'].join('/'))) continue
    const known = found.get(name)
    if (known) known.push(folders)
    else found.set(name, [folders])
  }
  return found
})

function moduleAt(path: string, spec: string, files: FileList): string | undefined {
  const dots = /^\.*/.exec(spec)?.[0].length ?? 0
  const module = spec.slice(dots).split('.').filter(Boolean)
  const folders = path.split('/').slice(0, -1)
  if (dots) return fileIn(folders.slice(0, Math.max(0, folders.length - dots + 1)), module, files)
  const names = moduleNames(files)
  if (!names.has(module[0] ?? '')) return undefined
  // No setting defines where a project starts. The outermost folder with the module is the most likely one.
  const above = [...folders.map((_, depth) => folders.slice(0, depth + 1)), []]
  // Some Django projects have their applications in a folder of their own, and add it to the path.
  const starts = [...above, ['src'], ...(names.has('apps') ? above.map((folder) => [...folder, 'apps']) : [])]
  for (const start of starts) {
    const file = fileIn(start, module, files)
    if (file) return file
  }
  // Another project of the repository may provide the package.
  const [elsewhere, ...others] = packageFolders(files).get(module[0]!) ?? []
  return elsewhere && others.length === 0 && module.length > 1 ? fileIn(elsewhere, module, files) : undefined
}

function namedImports(path: string, text: string, files: FileList): Map<string, FunctionRef> {
  const found = new Map<string, FunctionRef>()
  for (const statement of importsIn(text)) {
    const names = onesByName(statement)
    const file = names.length ? resolve(path, statement.spec, files) : undefined
    if (!file) continue
    for (const { name, local } of names) {
      const module = resolve(path, submodule(statement.spec, name), files)
      if (!module || isNamedForClass(name)) found.set(local, { file: module ?? file, fn: name })
    }
  }
  return found
}

function moduleImports(path: string, text: string, files: FileList): Map<string, string> {
  const found = new Map<string, string>()
  for (const { spec, names } of importsIn(text)) {
    for (const { name, local } of names) {
      // `import app.models` only binds `app`.
      if (name === '*' || (name === MODULE && spec.includes('.') && local === firstPart(spec))) continue
      if (isNamedForClass(name)) continue
      const file = resolve(path, name === MODULE ? spec : submodule(spec, name), files)
      if (file) found.set(local, file)
    }
  }
  return found
}

function importedFrom(path: string, text: string, name: string, files: FileList): string | undefined {
  for (const { spec, names } of importsIn(text)) {
    const imported = names.find(({ local }) => local === name)
    if (!imported) continue
    const module = imported.name === MODULE ? undefined : resolve(path, submodule(spec, imported.name), files)
    return module ?? resolve(path, spec, files)
  }
  return undefined
}

const REQUIREMENT =
  /(?:^[ \t]*([a-z][\w.-]*)(?:\[[^\]\n]*\])?[ \t]*(?=[=<>!~;]|$))|['"]([a-z][\w.-]*)(?:\[[^\]\n]*\])?\s*(?=[=<>!~;,'"]|(?![\s\S]))/gim

function dependencies(manifest: string): string[] {
  const names = [...manifest.matchAll(REQUIREMENT)].map((match) => match[1] ?? match[2] ?? '')
  return [...new Set(names.map((name) => name.toLowerCase().replaceAll('_', '-')))]
}

const BUILT_IN =
  'all any dict filter format hash help id input iter len list map max min next open print range set sorted sum type'

export const pythonReader: LanguageReader = {
  id: 'python',
  name: 'Python',
  syntax: 'python',
  passing: 'names',
  files: /\.py$/,
  globs: ['*.py'],
  comment: /^\s*#/,
  functions: functionsIn,
  declarations: (text) => declared(text, /^(?:class\s+(\w+)|([a-z_]\w*)\s*(?::[^=]*)?=(?!=))/i),
  imports: (text) => importsIn(text).flatMap(modulesIn),
  valueImports: (text) => importsIn(text).flatMap((statement) => (statement.typeOnly ? [] : modulesIn(statement))),
  namedImports,
  moduleImports,
  importedFrom,
  resolve,
  given,
  provided,
  types,
  builtIn: new Set(BUILT_IN.split(' ')),
  manifests: { files: /(^|\/)(requirements[^/]*\.txt|pyproject\.toml|Pipfile|setup\.cfg)$/, dependencies },
  example: pythonApp,
}
