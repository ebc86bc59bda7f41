import { posix } from 'node:path'
import type { FileList } from '../../contract.ts'
import type { Import, Statement } from '../../program/code.ts'
import { namesDeclaredBy } from '../../program/declared-names.ts'
import { foldersOf } from '../../program/folders.ts'
import type { Call, Interpreter } from '../../program/language.ts'
import type { Modules, Sources } from '../../program/routes.ts'
import {
  ClassValue,
  FunctionValue,
  Library,
  List,
  ModuleValue,
  Scope,
  Text,
  Thing,
  type Value,
} from '../../program/values.ts'
import { pythonReader } from '../reader.ts'
import { templatePath } from './paths.ts'
import { familyOf } from './views.ts'

export interface PythonSources extends Sources {
  /** All Python files of the repository. */
  all: FileList
}

interface Module {
  scope: Scope
  /** The statements that declare a name. Unset for modules that run as a whole. */
  declared?: Map<string, Statement[]>
  ran: Set<Statement>
  /** The modules whose names are all imported. */
  stars: (ModuleValue | Library)[]
  isStarted?: true
  /** Set once the modules run that a package imports. */
  isImported?: true
}

/**
 * The modules of a program. If a module may add routes, it runs when it is imported. Of others, only those declarations
 * run whose names are used.
 */
export class PythonModules implements Modules {
  readonly #run: Interpreter
  readonly #sources: PythonSources
  readonly #runsWhole: (file: string) => boolean
  readonly #modules = new Map<string, Module>()
  readonly #values = new Map<string, ModuleValue>()
  readonly #files = new Map<ModuleValue, string>()
  /** The folders in `sys.path`. The program looks for modules in the last one first. */
  readonly #folders = new Set<string>()

  readonly withParameters = templatePath
  readonly complete: () => void
  returned?: NonNullable<Modules['returned']>

  constructor(run: Interpreter, sources: PythonSources, runsWhole: (file: string) => boolean, complete: () => void) {
    this.complete = complete
    this.#run = run
    this.#sources = sources
    this.#runsWhole = runsWhole
  }

  /** Returns the scope of a module, after running it if necessary. */
  load(file: string, isNeeded = this.#runsWhole(file)): Scope {
    const module = this.#open(file)
    if (!module.isStarted && isNeeded) {
      module.isStarted = true
      const { statements } = this.#sources.codeOf(file)
      const others = statements.filter((statement) => !module.ran.has(statement))
      this.#run.limited(() => this.#run.runAll(others, module.scope))
    } else if (!module.isStarted && !module.isImported && file.endsWith('/__init__.py')) {
      module.isImported = true
      this.#loadImported(file)
    }
    return module.scope
  }

  /** Runs the modules that a package imports, because they may add routes. */
  #loadImported(file: string): void {
    for (const { module, names = [] } of this.#sources.codeOf(file).imports) {
      const specs = [module, ...names.map(({ name }) => (module.endsWith('.') ? module + name : `${module}.${name}`))]
      for (const spec of specs) {
        const found = this.#resolve(file, spec)
        if (found && found !== file && this.#runsWhole(found)) this.load(found)
      }
    }
  }

  /** Only code that names the module of a function can use it, or a method of an object that it gets. */
  canUse(file: string, { scope }: FunctionValue): boolean {
    const name = moduleName(scope.file).replace(/.*\./, '')
    return file === scope.file || this.#sources.textOf(file).includes(name)
  }

  functionsIn(file: string): readonly FunctionValue[] {
    const { names } = this.load(file, true)
    return [...names.values()].flatMap((value): FunctionValue[] => {
      if (value instanceof FunctionValue) return value.scope.file === file ? [value] : []
      if (!(value instanceof ClassValue) || value.scope.file !== file) return []
      const methods = value.code.methods.map(
        (code) => new FunctionValue(code, value.scope, undefined, undefined, value),
      )
      // These paths are below that of the model in Django's admin pages.
      const isForAdmin = () =>
        /(?:^|\/)admin(?:\/|\.py$)/.test(file) || /Admin/.test(`${value.code.name} ${familyOf(value).bases}`)
      return methods.filter(({ code }) => code.name !== 'get_urls' || !isForAdmin())
    })
  }

  #open(file: string): Module {
    const known = this.#modules.get(file)
    if (known) return known
    const module: Module = {
      scope: new Scope(file, undefined, (name) => this.#find(file, name)),
      ran: new Set(),
      stars: [],
    }
    this.#modules.set(file, module)
    const { names } = module.scope
    names.set('__file__', file)
    // The file may also be the one that starts the program.
    names.set('__name__', new Text([moduleName(file)]))
    names.set('__package__', moduleName(file.replace(/\/[^/]*$/, '/__init__.py')))
    names.set('__path__', new List([posix.dirname(file)]))
    return module
  }

  /** `passed` has the modules that don't declare the name: modules can import all names of each other. */
  #find(file: string, name: string, passed = new Set<string>()): Value | undefined {
    passed.add(file)
    const module = this.#open(file)
    if (!module.isStarted) {
      if (!module.declared) {
        module.declared = declarationsIn(this.#sources.codeOf(file).statements)
        this.#declare(module, '*')
      }
      if (this.#declare(module, name)) {
        const found = module.scope.names.get(name)
        if (found !== undefined) return found
      }
    }
    for (const star of module.stars) {
      const found =
        star instanceof ModuleValue
          ? this.#findAmongAll(this.#files.get(star)!, name, passed)
          : star instanceof Library && !this.#run.language.builtIn(name)
            ? new Library(`${star.name}.${name}`)
            : undefined
      if (found !== undefined) return found
    }
    return undefined
  }

  #findAmongAll(file: string, name: string, passed: Set<string>): Value | undefined {
    return passed.has(file) ? undefined : (this.load(file).names.get(name) ?? this.#find(file, name, passed))
  }

  /** Runs the statements that declare a name; returns whether there are any. */
  #declare({ scope, declared, ran }: Module, name: string): boolean {
    const statements = declared?.get(name)?.filter((statement) => !ran.has(statement)) ?? []
    for (const statement of statements) ran.add(statement)
    if (statements.length > 0) this.#run.limited(() => this.#run.runAll(statements, scope))
    return statements.length > 0
  }

  /** Returns a name of a module, without the modules in its folder. */
  #own(file: string, name: string): Value | undefined {
    return this.load(file).own(name)
  }

  /** Returns a folder of a package, which may have no module of its own. */
  #folderBelow(file: string, name: string): ModuleValue | undefined {
    const isFolder =
      file.endsWith('/__init__.py') && foldersOf(this.#sources.all).below(`${posix.dirname(file)}/${name}`).length > 0
    return isFolder ? new ModuleValue(name, (member) => this.#folder(file, `.${name}.${member}`, true)) : undefined
  }

  /** Calls the function that a module declares for its other names. */
  #computed(file: string, name: string): Value | undefined {
    const find = name.startsWith('__') ? undefined : this.#own(file, '__getattr__')
    if (!(find instanceof FunctionValue)) return undefined
    const { code } = find
    const call: Call = { file, code: { is: 'function', code, from: code.from, to: code.to } }
    return this.#run.limited(() => this.#run.force(this.#run.apply(find, [{ value: name, code: call.code }], call)))
  }

  moduleAt(file: string): ModuleValue {
    const known = this.#values.get(file)
    if (known) return known
    const member = (name: string) => {
      const own = this.#own(file, name)
      if (own !== undefined) return own
      const inner = file.endsWith('/__init__.py') ? this.#resolve(file, `.${name}`) : undefined
      return inner ? this.moduleAt(inner) : (this.#computed(file, name) ?? this.#folderBelow(file, name))
    }
    const names = () => [...declarationsIn(this.#sources.codeOf(file).statements).keys()].filter((name) => name !== '*')
    const made = new ModuleValue(moduleName(file), member, names)
    this.#values.set(file, made)
    this.#files.set(made, file)
    return made
  }

  /** Adds a folder in which the program looks for modules. */
  addFolder(folder: string): void {
    this.#folders.delete(folder)
    this.#folders.add(folder)
  }

  #inFolders(name: string): string | undefined {
    const path = name.replaceAll('.', '/')
    const found = [...this.#folders].flatMap((folder) =>
      [`${path}.py`, `${path}/__init__.py`].map((file) => posix.join(folder, file)),
    )
    return found.findLast((file) => this.#sources.all.has(file))
  }

  /** Finds a module by its name: `shop.orders`. */
  named(from: string, name: string): ModuleValue | undefined {
    const file = this.#inFolders(name) ?? this.#resolve(from, name)
    if (!file) return undefined
    this.load(file)
    return this.moduleAt(file)
  }

  /** Runs the package that contains a module. */
  loadPackage(file: string): void {
    const own = file.replace(/[^/]+$/, '__init__.py')
    if (this.#sources.all.has(own)) this.load(own, true)
  }

  /** Returns the name by which other programs import a module. The folders above the package aren't part of it. */
  fullName(file: string): string {
    const folders = file.split('/').slice(0, -1)
    const start = folders.findIndex((_, at) =>
      this.#sources.all.has(`${folders.slice(0, at + 1).join('/')}/__init__.py`),
    )
    return moduleName(file.split('/').slice(Math.max(0, start)).join('/'))
  }

  /** Runs the modules with this name in all packages. */
  loadAll(name: string): void {
    for (const file of this.#sources.all) if (file.endsWith(`/${name}.py`)) this.load(file, true)
  }

  /** Returns the classes that directly extend another one, also in modules that nothing has loaded yet. */
  subclassesOf({ code }: ClassValue): ClassValue[] {
    const declaration = new RegExp(String.raw`^class (\w+)\([^)]{0,200}\b${code.name}\b`, 'gm')
    return this.#sources.filesWith([code.name]).flatMap((file) =>
      Array.from(this.#sources.textOf(file).matchAll(declaration)).flatMap(([, name = '']) => {
        const found = this.#own(file, name)
        const extendsIt = (type: ClassValue) =>
          type.bases().some((base) => base instanceof ClassValue && base.code === code)
        return found instanceof ClassValue && extendsIt(found) ? found : []
      }),
    )
  }

  #resolve(from: string, name: string): string | undefined {
    return pythonReader.resolve(from, name, this.#sources.all)
  }

  import(imported: Import, scope: Scope): void {
    const { module, whole, names = [], all } = imported
    const { file } = scope
    const found = this.#resolve(file, module)
    if (found) this.load(found)
    if (whole !== undefined) {
      const isFirst = whole === module.replace(/\..*/, '') && module.includes('.')
      const value = isFirst ? this.#folder(file, whole, !!found) : found ? this.moduleAt(found) : new Library(module)
      scope.names.set(whole, value)
    } else if (all) {
      const star = found ? this.moduleAt(found) : new Library(module)
      const { stars } = this.#open(file)
      // A function may import them each time it runs.
      if (!stars.some(({ name }) => name === star.name)) stars.unshift(star)
    } else for (const { name, as } of names) scope.names.set(as, this.#imported(file, module, found, name))
  }

  /** Returns the value for the first part of `import shop.orders.views`. Folders may have no module of their own. */
  #folder(from: string, name: string, isOwn: boolean): Value {
    const file = this.#resolve(from, name)
    if (file) return this.moduleAt(file)
    return isOwn ? new ModuleValue(name, (member) => this.#folder(from, `${name}.${member}`, true)) : new Library(name)
  }

  #imported(from: string, module: string, file: string | undefined, name: string): Value {
    const spec = module.endsWith('.') ? module + name : `${module}.${name}`
    const inner = this.#resolve(from, spec)
    if (!file) {
      if (inner) this.load(inner)
      return inner ? this.moduleAt(inner) : module.startsWith('.') ? new Thing(name) : new Library(spec)
    }
    // A package may declare a name that one of its modules has, too.
    const isModule = inner && !new RegExp(`\\b${name}\\b`).test(this.#sources.textOf(file))
    if (isModule) {
      this.load(inner)
      return this.moduleAt(inner)
    }
    const find = () => {
      const own = file === from ? this.#open(file).scope.names.get(name) : this.#own(file, name)
      if (own !== undefined || !inner) return own ?? this.#computed(file, name)
      this.load(inner)
      return this.moduleAt(inner)
    }
    const known = this.#runsWhole(file) || inner ? find() : undefined
    if (known !== undefined) return known
    const unknown = new Thing(name)
    unknown.isImported = true
    unknown.later = () => find() ?? new Thing(name)
    return unknown
  }
}

/** Returns "shop.orders" for "shop/orders/__init__.py". */
const moduleName = (file: string): string => file.replace(/(?:\/__init__)?\.py$/, '').replaceAll('/', '.')

/** Returns the statements that declare or change each name. */
function declarationsIn(statements: readonly Statement[]): Map<string, Statement[]> {
  const found = new Map<string, Statement[]>()
  for (const statement of statements)
    for (const name of new Set(namesDeclaredBy(statement))) {
      const known = found.get(name)
      if (known) known.push(statement)
      else found.set(name, [statement])
    }
  return found
}
