import { readWorking } from '../../git/files/working-files.ts'
import type { Declared, FileList, FunctionRef, LanguageReader } from '../contract.ts'
import { settingsIn } from '../shared/file-lists.ts'
import { ofLastText } from '../shared/last-text.ts'
import { typescriptApp } from './examples/app.ts'
import { allFunctions, functions } from './functions.ts'
import { createInheritedAliases } from './inherited-aliases.ts'
import { matchingLines } from './lines.ts'
import { exportedApart, given, pureTypes, sharedNames, types } from './names.ts'
import { createResolver } from './resolve.ts'

const KIND =
  '(?:declare\\s+)?(?:abstract\\s+)?(?:const\\s+enum|type|interface|enum|class|const|let|var)\\s+(?!extends\\b)([\\w$]+)'
// `const orders = …` may be exported further below.
const DECLARATION = new RegExp(`^\\s*export\\s+(?:default\\s+)?${KIND}|^${KIND}`)

// Looks backwards from the quote after "from", at most to the previous quote. Searching forwards from each "import"
// would take minutes in a long text that only mentions imports.
// `@param {import('./orders').Order} order` only names a type in a comment.
const SPECIFIER =
  /(?:from\s*['"](?<=\b(import|export)\b([^'"]*?)from\s*['"])|\bimport\s*['"]|(typeof\s+)?(?:import|require)\(\s*['"](?<!\*\s*@\w+\s.{0,200}))([^'"\n]+)['"]/g
// A default import may precede the names.
const NAMED_IMPORT = /import\s*(?:[\w$]+\s*,\s*)?\{([^{}]*)\}\s*from\s*['"]([^'"\n]+)['"]/g
const REQUIRED = /(?:const|let|var)\s+([\w$]+|\{[^{}]*\})\s*=\s*require\(\s*['"]([^'"\n]+)['"]/g
const MODULE_IMPORT = /import\s*\*\s*as\s+([\w$]+)\s+from\s*['"]([^'"\n]+)['"]/g

let repository = '.'
const resolvers = new WeakMap<
  FileList,
  { root?: string; resolve: ReturnType<typeof createResolver>; inherited: ReturnType<typeof createInheritedAliases> }
>()

function resolversFor(files: FileList) {
  const settings = settingsIn(files)
  const root = settings ? undefined : repository
  const known = resolvers.get(files)
  if (known && known.root === root) return known
  const read = settings ?? ((path: string) => readWorking(root!, path))
  const fresh = { root, resolve: createResolver(files, read), inherited: createInheritedAliases(files, read) }
  resolvers.set(files, fresh)
  return fresh
}

function resolve(path: string, specifier: string, files: FileList, root = repository): string | undefined {
  repository = root
  return resolversFor(files).resolve(path, specifier)
}

const declarations = (text: string): Declared[] =>
  matchingLines(text, DECLARATION).flatMap(({ match: [, exported, own = ''], line }) => {
    const name = exported ?? (exportedApart(text).has(own) ? own : undefined)
    return name ? { name, line } : []
  })

/** `names` is the text between the keyword and "from"; '' for a call. `isType` is set for `typeof import('./orders')`. */
const taken = ofLastText((text) =>
  Array.from(text.matchAll(SPECIFIER), ([, keyword, names = '', type, specifier = '']) => ({
    keyword,
    names,
    specifier,
    isType: !!type || /^\s+type\s+\S/.test(names),
  })),
)

const namedIn = ofLastText((text) =>
  Array.from(text.matchAll(NAMED_IMPORT), ([, list = '', specifier = '']) => {
    const names = list.split(',').flatMap((piece) => {
      const [name = '', local = name] = piece.trim().split(/\s+as\s+/)
      return name ? { name, local } : []
    })
    return { names, specifier }
  }),
)

const required = ofLastText((text) =>
  Array.from(text.matchAll(REQUIRED), ([, names = '', specifier = '']) => ({ names, specifier })),
)

const imports = (text: string): string[] => taken(text).map(({ specifier }) => specifier)

const valueImports = (text: string): string[] =>
  taken(text).flatMap(({ isType, specifier }) => (isType ? [] : specifier))

function namedImports(path: string, text: string, files: FileList): Map<string, FunctionRef> {
  const names = new Map<string, FunctionRef>()
  for (const { names: listed, specifier } of namedIn(text)) {
    const file = resolve(path, specifier, files)
    if (file) for (const { name, local } of listed) names.set(local, { file, fn: name })
  }
  return names
}

function moduleImports(path: string, text: string, files: FileList): Map<string, string> {
  const modules = new Map<string, string>()
  for (const [, name = '', specifier = ''] of text.matchAll(MODULE_IMPORT)) {
    const file = resolve(path, specifier, files)
    if (file) modules.set(name, file)
  }
  return modules
}

// Only local names count: the name before "as" or a colon is the one in the other file.
const LOCAL = /(?<![\w$])[\w$]+(?![\w$]|\s+as\s|\s*:)/g

/** By local name: the module from which it is imported. */
const modulesByName = ofLastText((text) => {
  const modules = new Map<string, string>()
  for (const { names, specifier } of [...taken(text).filter(({ keyword }) => keyword === 'import'), ...required(text)])
    for (const name of names.match(LOCAL) ?? []) if (!modules.has(name)) modules.set(name, specifier)
  return modules
})

function importedFrom(path: string, text: string, name: string, files: FileList): string | undefined {
  const specifier = modulesByName(text).get(name)
  return specifier && resolve(path, specifier, files)
}

export const typescriptReader: LanguageReader = {
  id: 'typescript',
  name: 'TypeScript / JavaScript',
  syntax: 'script',
  passing: 'objects',
  files: /\.[cm]?[jt]sx?$/,
  globs: ['*.ts', '*.tsx', '*.js', '*.jsx', '*.mjs', '*.cjs', '*.mts', '*.cts'],
  comment: /^\s*(?:\/\/|\*)/,
  functions,
  allFunctions,
  declarations,
  shared: (text, functions) => [...declarations(text).map(({ name }) => name), ...sharedNames(text, functions)],
  imports,
  valueImports,
  namedImports,
  moduleImports,
  importedFrom,
  resolve,
  resolveInherited: (path, specifier, files) => resolversFor(files).inherited(path, specifier),
  given,
  types,
  pureTypes,
  prepare: (root) => {
    repository = root
  },
  example: typescriptApp,
}
