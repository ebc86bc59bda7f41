import { keeping, oncePer } from '../../../common/once.ts'
import type { FileList } from '../contract.ts'
import { declarations, functions, interfaceMethods } from './reader.ts'

/** `gone`: the method was removed, but may still be called. */
export type Method = { file: string; type: string; gone?: true }
type Methods = ReadonlyMap<string, readonly Method[]>

export type GoPackage = {
  /** Tests last. */
  files: readonly string[]
  /** Declaring files by name. */
  decls: ReadonlyMap<string, string>
  methods: Methods
  /** The methods that each interface requires, and the other interfaces in it, which start with "*". */
  interfaces: ReadonlyMap<string, readonly string[]>
}

export type GoModule = {
  dir: string
  path: string
  /** The paths of the modules that its `go.mod` lists. */
  requires: ReadonlySet<string>
}

export type GoIndex = {
  /** Longest path first. */
  modules: readonly GoModule[]
  /** By folder. */
  pkgs: ReadonlyMap<string, GoPackage>
  /** Of all packages, by method name. */
  methods: Methods
  /** By path: the results of `declaredIn`. */
  declared: ReadonlyMap<string, readonly string[]>
}

/** Removed names by file: `Charge`, `Service.Place`. */
export type GoneNames = ReadonlyMap<string, ReadonlySet<string>>

const ELSEWHERE = /(?:^|\/)(?:vendor|testdata)\//
const TEST = /_test\.go$/
// A generated mock has all methods of the type that it replaces.
const MOCK = /(?:^|\/)(?:(?:mocks?|fakes?|mock_[^/]*)\/|mock_[^/]*\.go$)|_mock\.go$/
// `MockStore.Get`, `storeStub.Get`
const OF_DOUBLE = /^(?:(?:[Mm]ock|[Ff]ake|[Ss]tub)[A-Z]\w*|\w+(?:Mock|Fake|Stub))\./

// Packages for tests of other packages, named like `httptest`, `testutil` and `fixtures`
export const TEST_PACKAGE =
  /(?:^|\/)(?:fixtures?|test(?:utils?|helpers?|support|kit)|[a-z]+(?<!la|con|pro|at)tests?)\/(?:.+\/)?[^/]+\.go$/

const GO_MOD = /(?:^|\/)go\.mod$/
const REQUIRED = /^[ \t]*(?:require[ \t]+)?(\S+)[ \t]+v\d/gm

/** Whether a file is the repository's own code. */
export const isPackageFile = (path: string) => path.endsWith('.go') && !ELSEWHERE.test(path)
/** Whether other files can use the declarations of this one. */
export const isShared = (path: string) =>
  isPackageFile(path) && !TEST.test(path) && !MOCK.test(path) && !TEST_PACKAGE.test(path)

// `service_windows.go`, `service_linux_arm64.go`
const SYSTEM =
  /_(aix|android|darwin|dragonfly|freebsd|illumos|ios|js|linux|netbsd|openbsd|plan9|solaris|wasip1|windows)(?:_[a-z\d]+)?(?:_test)?\.go$/
const SAME_SYSTEM: Readonly<Record<string, string>> = { android: 'linux', ios: 'darwin' }
const systemOf = (path: string) => {
  const [, system = ''] = SYSTEM.exec(path) ?? []
  return SAME_SYSTEM[system] ?? system
}

/** Whether a program can contain both files. Their names may say that each is for another operating system. */
export function isBuiltWith(path: string, other: string): boolean {
  const system = systemOf(path)
  return !system || [system, ''].includes(systemOf(other))
}

export const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))

// Wire generates functions with the same names from those in such a file, which isn't compiled.
const TEMPLATE = /^\/\/ ?(?:go:|\+)build wireinject\b/m

/** Returns the names for other files: `Order`, `Service.Place`, and `Store{Get` for an interface. */
export const declaredIn = (text: string): string[] =>
  TEMPLATE.test(text.slice(0, 1000))
    ? []
    : [...[...functions(text), ...declarations(text)].map(({ name }) => name), ...interfaceMethods(text)]

type NewPackage = {
  files: string[]
  decls: Map<string, string>
  methods: Map<string, Method[]>
  interfaces: Map<string, string[]>
}

export function indexPackages(
  files: FileList,
  readFile: (path: string) => string,
  declarationsOf = (path: string): readonly string[] => declaredIn(readFile(path)),
): GoIndex {
  const modules: GoModule[] = []
  const pkgs = new Map<string, NewPackage>()
  const methods = new Map<string, Method[]>()
  const declared = new Map<string, readonly string[]>()
  // A name may have several declarations, for example one for each system. An edit must not change which one counts.
  for (const file of Array.from(files).sort()) {
    if (GO_MOD.test(file)) {
      const text = readFile(file)
      const [, path] = /^module[ \t]+(\S+)/m.exec(text) ?? []
      const requires = new Set(Array.from(text.matchAll(REQUIRED), ([, required = '']) => required))
      if (path) modules.push({ dir: folderOf(file), path, requires })
    }
    if (!isPackageFile(file)) continue
    const pkg = entry(pkgs, folderOf(file), () => ({
      files: [],
      decls: new Map(),
      methods: new Map(),
      interfaces: new Map(),
    }))
    pkg.files.push(file)
    if (!isShared(file)) continue
    const names = declarationsOf(file)
    declared.set(file, names)
    for (const declared of names) {
      const [type = '', required] = declared.split('{')
      if (required) {
        entry(pkg.interfaces, type, () => []).push(required)
        continue
      }
      if (OF_DOUBLE.test(declared)) continue
      const dot = declared.indexOf('.')
      if (dot === -1) {
        if (!pkg.decls.has(declared)) pkg.decls.set(declared, file)
        continue
      }
      const name = declared.slice(dot + 1)
      const method = { file, type: declared.slice(0, dot) }
      entry(pkg.methods, name, () => []).push(method)
      entry(methods, name, () => []).push(method)
    }
  }
  modules.sort((a, b) => b.path.length - a.path.length)
  for (const { files } of pkgs.values()) files.sort(testsLast)
  return { modules, pkgs, methods, declared }
}

/** Adds removed names. Each leads to its former file, unless the package still declares it. */
export function withGone(index: GoIndex, gone: GoneNames): GoIndex {
  const pkgs = new Map(index.pkgs)
  const methods = new Map(index.methods)
  for (const [file, names] of gone) {
    if (!isShared(file)) continue
    const known = pkgs.get(folderOf(file))
    const pkg = {
      files: known?.files ?? [],
      decls: new Map(known?.decls),
      methods: new Map(known?.methods),
      interfaces: known?.interfaces ?? new Map<string, string[]>(),
    }
    pkgs.set(folderOf(file), pkg)
    for (const name of names) {
      const [type = '', method] = name.split('.')
      if (!method) {
        if (!pkg.decls.has(name)) pkg.decls.set(name, file)
      } else if (!pkg.methods.get(method)?.some((declared) => declared.type === type)) {
        for (const all of [pkg.methods, methods])
          all.set(method, [...(all.get(method) ?? []), { file, type, gone: true }])
      }
    }
  }
  return { ...index, pkgs, methods }
}

const moduleOf = ({ modules }: GoIndex, path: string) =>
  modules.find((each) => path === each.path || path.startsWith(`${each.path}/`))

/** Returns a function that finds the module of a folder. */
const moduleAround = oncePer(({ modules }: GoIndex) => {
  const innerFirst = modules.toSorted((a, b) => b.dir.length - a.dir.length)
  return keeping((folder) => innerFirst.find(({ dir }) => !dir || `${folder}/`.startsWith(`${dir}/`)))
})

/** Returns whether code can use the types of a folder. `imported` has the folders of the packages that it imports. */
export function usableFrom(index: GoIndex, folder: string, imported: readonly string[]): (other: string) => boolean {
  const moduleOf = moduleAround(index)
  const own = moduleOf(folder)
  const others = new Set(imported.map(moduleOf))
  return (other) => {
    const module = moduleOf(other)
    return !own || !module || own === module || own.requires.has(module.path) || others.has(module)
  }
}

/** Whether an import is third-party code. False if there is no `go.mod` to tell. */
export const isForeign = (index: GoIndex, path: string): boolean => index.modules.length > 0 && !moduleOf(index, path)

// `github.com/example/shop/orders`
const FOLDER_OF_PATH = /^[^/]+\.[^/]+\/[^/]+\/[^/]+\/(.+)/

/** Returns undefined if the package isn't part of the repository. */
export function importedPackage(index: GoIndex, path: string): GoPackage | undefined {
  // Old projects have no `go.mod`.
  if (index.modules.length === 0) return index.pkgs.get(FOLDER_OF_PATH.exec(path)?.[1] ?? '/')
  const module = moduleOf(index, path)
  return module && index.pkgs.get([module.dir, path.slice(module.path.length + 1)].filter(Boolean).join('/'))
}

function entry<K, V>(map: Map<K, V>, key: K, create: () => V): V {
  const known = map.get(key)
  if (known !== undefined) return known
  const created = create()
  map.set(key, created)
  return created
}

function testsLast(a: string, b: string): number {
  return Number(TEST.test(a)) - Number(TEST.test(b)) || (a < b ? -1 : 1)
}
