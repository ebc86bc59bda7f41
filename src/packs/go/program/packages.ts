/*
 * Resolves the names of Go packages for the interpreter and loads files as late as it can. A
 * lookup in a package asks the known names which file declares the name, loads that file, computes
 * the variable if it is still pending, and then reads the result. The files of a folder share one
 * `Package`, while each file has its own scope below it for its imports. Names of other packages
 * come through a `ModuleValue` and may be put off further with `later`. The class also answers
 * which functions a file has and whether it may use a given one.
 */
import { keeping } from '../../../../common/once.ts'
import type { FunctionCode, ModuleCode, Statement } from '../../program/code.ts'
import type { Interpreter } from '../../program/language.ts'
import type { Modules } from '../../program/routes.ts'
import { ClassValue, FunctionValue, Library, ModuleValue, Scope, Thing, type Value } from '../../program/values.ts'
import { folderOf } from '../packages.ts'
import { importsOf } from '../reader.ts'
import type { KnownNames } from './known-names.ts'
import { withParameters } from './paths.ts'
import { isRequestHandler } from './router-methods.ts'

export interface GoSources {
  names: KnownNames
  /** The files whose functions may add routes. */
  files: readonly string[]
  textOf(file: string): string
  codeOf(file: string): ModuleCode
}

interface Package {
  /**
   * Its `names` hold the functions, the types and the variables computed so far.
   */
  scope: Scope
  /** By type. */
  methods: Map<string, Map<string, { code: FunctionCode; scope: Scope }>>
  /** The variables that aren't computed yet. */
  variables: Map<string, () => void>
}

/** Finds the names of packages. A file is only read if a name in it is used. */
export class GoPackages implements Modules {
  readonly withParameters = withParameters
  readonly #run: Interpreter
  readonly #sources: GoSources
  /**
   * Files add their declarations to the `Package` of their folder, so a folder has to yield the
   * same object each time.
   */
  readonly #packages = keeping((folder) => this.#open(folder))
  /**
   * The scopes of the files by path. A file in this map has already declared its names.
   */
  readonly #loaded = new Map<string, Scope>()
  readonly #adding: ReadonlySet<string>

  constructor(run: Interpreter, sources: GoSources) {
    this.#run = run
    this.#sources = sources
    this.#adding = new Set(sources.files)
  }

  #open(folder: string): Package {
    const scope = new Scope(folder, undefined, (name) => this.#find(folder, name))
    return { scope, methods: new Map(), variables: new Map() }
  }

  #find(folder: string, name: string): Value | undefined {
    const found = this.#packages(folder)
    const file = this.#sources.names.declaring(folder, name)
    if (file) this.load(file)
    // Has to follow `load`, which is what registers the variable. Once computed, a variable has no
    // entry here any more.
    found.variables.get(name)?.()
    return found.scope.names.get(name)
  }

  /** Returns the method of a type. */
  methodOf(folder: string, type: string, name: string): { code: FunctionCode; scope: Scope } | undefined {
    // Several types of the package may have a method with this name, so only files that declare it
    // for this type are loaded.
    for (const method of this.#sources.names.methods(name, folder)) if (method.type === type) this.load(method.file)
    return this.#packages(folder).methods.get(type)?.get(name)
  }

  methodNames({ code, scope }: ClassValue): string[] {
    return [...this.#sources.names.methodNames(folderOf(scope.file), code.name)]
  }

  /** Returns the method of a type in a file, for the latest instance of the type. */
  method(file: string, type: string, name: string): FunctionValue | undefined {
    const folder = folderOf(file)
    this.load(file)
    const found = this.methodOf(folder, type, name)
    const owner = this.typeAt(folder, type)
    // Without a known method or a known type the result is undefined. The receiver is what the
    // interpreter has as the instance of the type.
    return found && owner && new FunctionValue(found.code, found.scope, this.#run.instanceOf(owner), undefined, owner)
  }

  typeAt(folder: string, name: string): ClassValue | undefined {
    const type = this.#packages(folder).scope.own(name)
    return type instanceof ClassValue ? type : undefined
  }

  /** Declares the names of a file, and returns its scope. */
  load(file: string): Scope {
    const known = this.#loaded.get(file)
    if (known) return known
    const own = this.#packages(folderOf(file))
    const { text, statements } = this.#sources.codeOf(file)
    const all = importsOf(text)
    const imports = new Map(all.map(({ alias, path }) => [alias, path]))
    // `import . "shop/paths"` declares the names of the package.
    const opened = all.filter(({ alias }) => alias === '.')
    // Names with an alias come first. Packages imported with a dot are then tried in the order of
    // the imports, and the first one that has the name wins. A dot import of a library is passed
    // over, as its names aren't known.
    const imported = keeping((name) => {
      const path = imports.get(name)
      if (path !== undefined) return this.#import(path)
      for (const each of opened) {
        const module = this.#import(each.path)
        const found = module instanceof ModuleValue ? module.member(name) : undefined
        if (found !== undefined) return found
      }
      return undefined
    })
    // The scope of the package is the parent, so a name that isn't an import is still found among
    // the declarations of all files in the folder.
    const scope = new Scope(file, own.scope, imported)
    this.#loaded.set(file, scope)
    // Declaring runs none of the code: variables only register a computation, and methods and
    // bases are looked up when they are needed.
    for (const statement of statements) this.#declare(statement, own, scope)
    return scope
  }

  readonly isHandler = isRequestHandler

  functionsIn(file: string): FunctionValue[] {
    const scope = this.load(file)
    // Only declared functions count, not function literals within them. Methods get their type
    // here but no receiver.
    return this.#sources.codeOf(file).statements.flatMap((statement): FunctionValue[] => {
      if (statement.is !== 'function') return []
      const { code } = statement
      const type = code.of === undefined ? undefined : this.typeAt(folderOf(file), code.of)
      return [new FunctionValue(code, scope, undefined, undefined, type)]
    })
  }

  isSetup({ code }: FunctionValue): boolean {
    return code.of === undefined && code.name === 'init'
  }

  isMain({ code }: FunctionValue): boolean {
    return code.of === undefined && code.name === 'main'
  }

  /** Whether a file uses a function of its own package or of an import, or any method with this name. */
  canUse(file: string, { code, scope }: FunctionValue): boolean {
    // Searches the text without resolving names, so the answer means that a use is possible, not
    // that there is one.
    const text = this.#sources.textOf(file)
    const imports = importsOf(text)
    if (code.of !== undefined) {
      const packages = new Set(imports.map(({ alias }) => alias))
      const uses = text.matchAll(new RegExp(`(\\w*)\\.${code.name}\\b`, 'g'))
      // `shop.List()` doesn't count as a method call if `shop` is an import. In `store().List()`
      // there is no word before the dot, so `on` is empty and the call counts.
      return Array.from(uses).some(([, on = '']) => !packages.has(on))
    }
    const folder = folderOf(scope.file)
    // Finds `Mount(r)`, but neither `shop.Mount(r)` nor `doMount(r)`.
    if (folderOf(file) === folder) return new RegExp(`(?<![\\w.])${code.name}\\b`).test(text)
    return imports.some(({ alias, path }) => {
      const use = alias === '.' ? code.name : `${alias}.${code.name}`
      return text.includes(use) && this.#sources.names.folderOf(path) === folder
    })
  }

  #import(path: string): Value {
    const folder = this.#sources.names.folderOf(path)
    // Drops the major version, so that `github.com/labstack/echo/v4/middleware` becomes
    // `github.com/labstack/echo/middleware` and library names match whatever the version.
    if (folder === undefined) return new Library(path.replace(/\/v\d+(?=\/|$)/, ''))
    return new ModuleValue(path, (name) => this.#imported(folder, name))
  }

  /** Runs the function that sets a path. */
  #runSetter(file: string, name: string): void {
    if (!PATHS.test(name)) return
    // Matches an indented line such as `basePath = value`, so a declaration with `var` or `:=`
    // isn't taken for the setter.
    const sets = new RegExp(`^\\s+${name} = `, 'm')
    const text = this.#sources.textOf(file)
    // Takes the first such function in the file. Methods are left out, as there is no receiver to
    // call them on.
    const setter = this.functionsIn(file).find(({ code }) => !code.of && sets.test(text.slice(code.from, code.to)))
    if (setter) this.#run.apart(() => this.#run.apply(setter, [], undefined))
  }

  /** Returns a name of another package. Files that add no routes are only read if the value is needed. */
  #imported(folder: string, name: string): Value | undefined {
    const file = this.#sources.names.declaring(folder, name)
    const find = () => this.#packages(folder).scope.own(name)
    // Looks the name up at once if that costs no further reading, or if the file may add routes
    // and is wanted anyway.
    if (!file || this.#loaded.has(file) || this.#adding.has(file)) return find()
    const value = new Thing(name)
    value.isImported = true
    // If the name turns out to have no value, a plain `Thing` with this name takes its place.
    value.later = () => find() ?? new Thing(name)
    return value
  }

  #declare(statement: Statement, own: Package, scope: Scope): void {
    if (statement.is === 'function') {
      const { code } = statement
      if (code.of === undefined) {
        // Files for other systems may declare the same function.
        const { file } = scope
        // Only the file that the known names give for this function may set it, so the order in
        // which files are loaded doesn't matter.
        const declaring = this.#sources.names.declaring(folderOf(file), code.name) ?? file
        if (declaring === file) own.scope.names.set(code.name, new FunctionValue(code, scope))
      } else {
        const methods = own.methods.get(code.of) ?? new Map()
        own.methods.set(code.of, methods.set(code.name, { code, scope }))
      }
    } else if (statement.is === 'class') {
      const { code } = statement
      const folder = folderOf(scope.file)
      // Bases are evaluated on request, since they may name types in files that aren't loaded yet.
      const bases = () => code.bases.map((base) => this.#run.force(this.#run.evaluate(base, scope)))
      const type = new ClassValue(code, scope, (name) => this.methodOf(folder, code.name, name), bases)
      own.scope.names.set(code.name, type)
    } else if (statement.is === 'assign') {
      const { to } = statement
      // `var orders, err = load()` is one statement for two names. Both get the same computation,
      // and whichever is needed first sets both.
      const names = to.is === 'items' ? to.items : [to]
      const compute = () => {
        // The entries go before the statement runs. Otherwise a variable whose value leads back to
        // itself would start its own computation again without end.
        for (const name of names) if (name?.is === 'name') own.variables.delete(name.name)
        this.#run.limited(() => this.#run.runAll([statement], new PackageVariables(scope, own.scope)))
        // `var basePath string` has no value of its own, so a function in the same file may be
        // what sets it.
        if (!statement.value && to.is === 'name') this.#runSetter(scope.file, to.name)
      }
      for (const name of names) if (name?.is === 'name') own.variables.set(name.name, compute)
    }
  }
}

/** Matches the names of variables that contain paths. */
const PATHS = /(?:[pP]ath|[pP]refix|URL|[rR]oute)s?$/

/** The scope in which the variables of a package are computed: they use the imports of their file. */
class PackageVariables extends Scope {
  override readonly names: Map<string, Value>
  constructor(scope: Scope, own: Scope) {
    super(scope.file, scope)
    // Shares the map of the package instead of copying it, so a variable that is set here is
    // visible to all files of the package.
    this.names = own.names
  }
}
