import { posix } from 'node:path'
import { keeping } from '../../../../common/once.ts'
import { quoted } from '../../contract.ts'
import type { FunctionCode, ModuleCode, Statement } from '../../program/code.ts'
import { namesIn } from '../../program/declared-names.ts'
import type { Interpreter } from '../../program/language.ts'
import type { Modules, NamedModules } from '../../program/routes.ts'
import {
  ClassValue,
  FunctionValue,
  Library,
  List,
  ModuleValue,
  Scope,
  Thing,
  type Value,
} from '../../program/values.ts'
import { decoratorName, ROUTE } from './decorators.ts'

/** The path of the repository in the running code. */
export const ROOT = '/@repository'

const IMPORTED = /(?:\bfrom\s*|\b(?:import|require)\s*\(?\s*)['"]([^'"\n]+)['"]/g

const PASSED_ON = /^export\s+(?:\*|\{[^{}]*\})\s*from\s*['"]([^'"\n]+)['"]/gm

const COMMENT = /^[ \t]*\/\/.*/gm

const namedBy = (pattern: RegExp, text: string) => Array.from(text.matchAll(pattern), ([, module = '']) => module)

/** Returns the modules that a text names anywhere, as JSON. */
export function modulesIn(text: string): string {
  const comments = text.match(COMMENT)?.join('\n') ?? ''
  const modules: NamedModules = {
    imported: namedBy(IMPORTED, text.replace(COMMENT, '')),
    passedOn: namedBy(PASSED_ON, text),
    inComments: namedBy(IMPORTED, comments),
  }
  return JSON.stringify(modules)
}

/** Returns the name by which other files import a file: that of its folder for an index. */
export function fileName(file: string): string {
  const name = posix.basename(file).replace(/\.\w+$/, '')
  return name === 'index' ? posix.basename(posix.dirname(file)) : name
}

export interface ScriptSources {
  textOf(file: string): string
  modulesIn?(file: string): NamedModules
  codeOf(file: string): ModuleCode
  /** Returns the file that an import in another file leads to. */
  resolve(file: string, specifier: string): string | undefined
}

interface Module {
  file: string
  scope: Scope
  code: ModuleCode
  /** The object `module`, whose field `exports` is what `require` returns. */
  common: Thing
  /** By exported name. */
  exported: Map<string, () => Value | undefined>
  /** The modules of `export * from './orders'`. */
  starred: string[]
  /** The declarations that aren't computed yet, by name. */
  pending: Map<string, () => void>
  isRun: boolean
}

/**
 * Finds the names of modules. A module that may add routes runs as a whole; of others, only the declarations that are
 * needed.
 */
export class ScriptModules implements Modules {
  complete?: () => void
  readonly #run: Interpreter
  readonly #sources: ScriptSources
  readonly #isRelevant: (file: string) => boolean
  readonly #modules = new Map<string, Module>()
  /** The members that are being computed, with the files of their modules. */
  readonly #searched = new Set<string>()
  /** Returns the modules that a file exports and that may add routes. */
  readonly #exportedModules = keeping((file) => {
    const found = (this.#sources.modulesIn?.(file).passedOn ?? []).map((specifier) =>
      this.#sources.resolve(file, specifier),
    )
    return found.filter((other) => other !== undefined && this.#isRelevant(other)) as string[]
  })

  constructor(run: Interpreter, sources: ScriptSources, isRelevant: (file: string) => boolean) {
    this.#run = run
    this.#sources = sources
    this.#isRelevant = isRelevant
  }

  functionsIn(file: string): readonly FunctionValue[] {
    this.run(file)
    // Functions usually follow those that they call.
    return this.#declaredIn(file)
      .toReversed()
      .flatMap((value) => (value instanceof FunctionValue ? [value] : methodsOf(value)))
  }

  classesIn(file: string): readonly ClassValue[] {
    return this.#declaredIn(file).filter((value) => value instanceof ClassValue)
  }

  #declaredIn(file: string): (FunctionValue | ClassValue)[] {
    const { scope, code, exported } = this.#module(file)
    return code.statements.flatMap((statement) => {
      const isDeclared = statement.is === 'function' || statement.is === 'class'
      const isExported = statement.is === 'export' && statement.value.is === 'class'
      const value = isDeclared
        ? scope.own(statement.code.name)
        : isExported
          ? exported.get(statement.name)?.()
          : undefined
      return value instanceof FunctionValue || (value instanceof ClassValue && !value.code.isInterface) ? [value] : []
    })
  }

  /** A default export has any name in other files, but usually that of its file. */
  namesOf({ code, scope, owner }: FunctionValue): string[] {
    if (owner) return code.name === 'constructor' ? [owner.code.name] : [code.name]
    return [code.name, fileName(scope.file)]
  }

  /** Whether a file imports the one with the function, or an index next to it. */
  canUse(file: string, { scope }: FunctionValue): boolean {
    if (file === scope.file) return true
    const text = this.#sources.textOf(file)
    if (!text.includes(fileName(scope.file))) return false
    return namedBy(IMPORTED, text).some((specifier) => {
      const found = this.#sources.resolve(file, specifier)
      const isIndex = !!found && /(?:^|\/)index\.\w+$/.test(found)
      return found === scope.file || (isIndex && scope.file.startsWith(posix.dirname(found)))
    })
  }

  withParameters = (path: string) => path.replace(/\{\w+\*\d*\}$/, '*').replace(/\{(\w+)[^{}]*\}/g, ':$1')

  /** Runs the code of a module once. */
  run(file: string): void {
    const module = this.#module(file)
    if (module.isRun) return
    module.isRun = true
    this.#run.limited(() =>
      this.#run.apart(() => {
        for (const statement of module.code.statements) {
          if (statement.is === 'export' && statement.value.is !== 'name') module.exported.get(statement.name)?.()
          else if (statement.is === 'assign' && statement.declares) this.#compute(module, statement)
          else if (!/^(?:function|class|import|export)$/.test(statement.is)) this.#run.runAll([statement], module.scope)
        }
      }),
    )
  }

  /** Returns the result of `require` or `import()`. */
  required(from: string, given: string): Value {
    const specifier = given.startsWith(`${ROOT}/`) ? relative(posix.dirname(from), given.slice(ROOT.length + 1)) : given
    const file = this.#sources.resolve(from, specifier)
    return file === undefined ? new Library(libraryName(specifier)) : this.at(file)
  }

  /** Returns a module as a value, which is only read when it is needed, unless it may add routes. */
  at(file: string): Value {
    return this.#whenNeeded(file, posix.basename(file), () => this.#whole(this.#module(file)))
  }

  #whenNeeded(file: string, name: string, find: () => Value): Value {
    if (this.#isRelevant(file)) return find()
    const result = new Thing(name)
    result.later = find
    return result
  }

  #whole(module: Module): Value {
    this.run(module.file)
    if (module.exported.size > 0 || module.starred.length > 0)
      return new ModuleValue(
        module.file,
        // Code may look for another export: `if (orders.router) …`
        (name) => this.#member(module, name) ?? (module.starred.length > 0 ? undefined : null),
        () => this.#namesOf(module),
      )
    return module.common.fields.get('exports') ?? null
  }

  #namesOf({ file, exported, starred }: Module, seen = new Set<string>()): string[] {
    if (seen.has(file)) return []
    seen.add(file)
    const others = starred.flatMap((specifier) => {
      const other = this.#sources.resolve(file, specifier)
      return other === undefined ? [] : this.#namesOf(this.#module(other), seen).filter((name) => name !== 'default')
    })
    return [...exported.keys(), ...others]
  }

  #member(module: Module, name: string, seen = new Set<string>()): Value | undefined {
    if (seen.has(module.file)) return undefined
    seen.add(module.file)
    if (this.#isRelevant(module.file)) this.run(module.file)
    const own = module.exported.get(name)?.()
    // Later statements may fill it: `export const routes = {}; addRoute('/orders', list)`
    if (own !== undefined && isEmpty(own)) this.run(module.file)
    if (own !== undefined) return own
    if (module.exported.size === 0 && module.starred.length === 0) {
      const whole = this.#run.force(this.#whole(module))
      if (name !== 'default') return this.#memberOf(whole, module.file, name)
      return (whole instanceof Thing && whole.fields.get('default')) || whole
    }
    for (const specifier of name === 'default' ? [] : module.starred) {
      const file = this.#sources.resolve(module.file, specifier)
      const mayExport = file !== undefined && (this.#modules.has(file) || mayHave(this.#sources.textOf(file), name))
      const found = mayExport ? this.#member(this.#module(file), name, seen) : undefined
      if (found !== undefined) return found
    }
    return undefined
  }

  /** Returns a member of what a module exports, which may be another module: `module.exports = require('./orders')` */
  #memberOf(whole: Value, file: string, name: string): Value | undefined {
    const id = `${file} ${name}`
    // Modules can export each other.
    if (this.#searched.has(id)) return undefined
    this.#searched.add(id)
    try {
      return this.#run.member(whole, name)
    } finally {
      this.#searched.delete(id)
    }
  }

  #imported(from: string, specifier: string, name: string): Value {
    const file = this.#sources.resolve(from, specifier)
    if (file === undefined) {
      const library = libraryName(specifier)
      if (name !== 'default') return this.#run.member(new Library(library), name)
      return this.#run.language.constant(library, this.#run) ?? new Library(library)
    }
    const find = () => this.#member(this.#module(file), name) ?? new Thing(name)
    return this.#exportsClass(file, name) ? find() : this.#whenNeeded(file, name, find)
  }

  /** Whether a file like an index exports a class whose methods may add routes. They need its instance. */
  #exportsClass(file: string, name: string): boolean {
    const modules = this.#exportedModules(file)
    if (modules.length === 0) return false
    const declaration = new RegExp(`\\bclass\\s+${quoted(name)}(?![\\w$])`)
    return modules.some((other) => declaration.test(this.#sources.textOf(other)))
  }

  #module(file: string): Module {
    const known = this.#modules.get(file)
    if (known) return known
    const code = this.#sources.codeOf(file)
    const pending = new Map<string, () => void>()
    const imports = new Map<string, () => Value | undefined>()
    const scope: Scope = new Scope(file, undefined, (name) => {
      const compute = pending.get(name)
      if (compute) compute()
      else {
        const found = imports.get(name)?.()
        if (found !== undefined) scope.names.set(name, found)
      }
      return scope.names.get(name)
    })
    const common = new Thing('module')
    common.fields.set('exports', new Thing('exports'))
    const module: Module = { file, scope, code, common, exported: new Map(), starred: [], pending, isRun: false }
    this.#modules.set(file, module)
    scope.names.set('module', common)
    scope.names.set('exports', common.fields.get('exports')!)
    scope.names.set('__filename', `${ROOT}/${file}`)
    scope.names.set('__dirname', posix.dirname(`${ROOT}/${file}`))
    imports.set('import.meta', () => metaOf(`${ROOT}/${file}`))
    for (const statement of code.statements) this.#declare(statement, module, imports)
    return module
  }

  #declare(statement: Statement, module: Module, imports: Map<string, () => Value | undefined>): void {
    const { scope, exported, pending, file } = module
    if (statement.is === 'function' || statement.is === 'class')
      pending.set(statement.code.name, () => {
        pending.delete(statement.code.name)
        this.#run.apart(() => this.#run.runAll([statement], scope))
      })
    else if (statement.is === 'assign' && statement.declares)
      for (const name of namesIn(statement.to)) pending.set(name, () => this.#compute(module, statement))
    else if (statement.is === 'export') {
      const { name, value } = statement
      exported.set(name, () => {
        const found = this.#run.apart(() => this.#run.evaluate(value, scope))
        exported.set(name, () => found)
        return found
      })
    } else if (statement.is === 'import') {
      const { module: specifier, names = [], whole, all, isExported } = statement
      const table = isExported ? exported : imports
      for (const { name, as } of names)
        table.set(
          as,
          foundOnce(() => this.#imported(file, specifier, name)),
        )
      if (whole !== undefined) table.set(whole, () => this.required(file, specifier))
      if (all) module.starred.push(specifier)
    }
  }

  /** Computes the variables of a declaration once. */
  #compute({ pending, scope }: Module, statement: Statement & { is: 'assign' }): void {
    const names = namesIn(statement.to)
    const isComputed = names.length > 0 && !names.some((name) => pending.has(name))
    for (const name of names) pending.delete(name)
    if (!isComputed) this.#run.apart(() => this.#run.runAll([statement], scope))
  }
}

/** Finds a value once. Returns undefined meanwhile, because modules can import a name from each other that none declares. */
function foundOnce(find: () => Value): () => Value | undefined {
  let found: Value | undefined
  let isSearching = false
  return () => {
    if (found !== undefined || isSearching) return found
    isSearching = true
    try {
      found = find()
    } finally {
      isSearching = false
    }
    return found
  }
}

const isEmpty = (value: Value) =>
  value instanceof List
    ? value.items.length === 0
    : value instanceof Thing && !!value.isRecord && value.fields.size === 0

const mayHave = (text: string, name: string) => text.includes(name) || /\bexport\s*\*/.test(text)

function relative(folder: string, path: string): string {
  const found = posix.relative(folder, path)
  return found.startsWith('.') ? found : `./${found}`
}

/** Returns the constructor first, because the others need an instance. */
function methodsOf(type: ClassValue): FunctionValue[] {
  const { code } = type
  const create: FunctionCode = code.methods.find(({ name }) => name === 'constructor') ?? {
    from: code.from,
    to: code.to,
    name: 'constructor',
    parameters: [],
    body: () => [],
  }
  // A method with a decorator for its route only handles requests.
  const others = code.methods.filter(
    (method) => method !== create && !method.decorators?.some((each) => ROUTE.test(decoratorName(each))),
  )
  return [create, ...others].map(
    (method) => new FunctionValue(method, type.scope, method.isStatic ? type : undefined, undefined, type),
  )
}

function metaOf(path: string): Thing {
  const meta = new Thing('import.meta')
  const fields = { url: path, filename: path, path, dirname: posix.dirname(path), dir: posix.dirname(path) }
  for (const [name, value] of Object.entries(fields)) meta.fields.set(name, value)
  return meta
}

/** Returns "express" for "npm:express@4", and "node:fs" without its scheme. */
const libraryName = (specifier: string) => specifier.replace(/^(?:npm|node|jsr):/, '').replace(/(?<=.)@\d.*$/, '')
