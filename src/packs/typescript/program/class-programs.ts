import { posix } from 'node:path'
import type { ClassCode } from '../../program/code.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { ClassValue, isText, itemsIn, Library, type PathText, Text, Thing, type Value } from '../../program/values.ts'
import { joinPath } from '../../shared/http.ts'
import { memberName } from '../../shared/member-name.ts'
import { fieldOf } from './decorators.ts'
import { addController, controllersBelow, type ListedController } from './module-tree.ts'
import { exportedSettings } from './settings.ts'

/** A program whose controllers are classes. */
interface ClassProgram {
  /** Its router. */
  on: Thing
  file: string
  /** The prefix of all paths. */
  prefix?: Value | undefined
  /** The paths without this prefix. */
  except?: Value | undefined
  /** The options for versions in paths. */
  versions?: Value | undefined
  /** The module that imports all others. */
  module?: Value | undefined
  /** The controllers below each path. */
  lists?: readonly { path: PathText; controllers: Value }[]
}

/** The router of a controller, and the path of its module. */
export interface ClassPlace {
  program?: ClassProgram
  path: PathText
}

/** A path without the prefix, perhaps only for one method. */
interface Exception {
  parts: readonly string[]
  only?: string
}

/** The files at the start of a program, and its settings. */
const START = ['main.ts', 'main.js', 'package.json']
const SETTINGS = ['tsoa.json', 'src/config/config.default.ts', 'config/config.default.ts', 'config/config.default.js']
// `createExpressServer({ routePrefix: '/api' })`, `new InversifyExpressServer(orders, null, { rootPath: '/api' })`
const SERVER = /\.(?:(?:create|use)(?:Express|Koa)Server|InversifyExpressServer|RegisterRoutes|loadControllers)$/

/** Finds the prefixes and the versions of controllers. */
export class ClassPrograms {
  readonly #run: Interpreter
  readonly #files: ReadonlySet<string>
  readonly #moduleAt: (file: string) => Value
  readonly #all: ClassProgram[] = []
  readonly #listed = new Map<ClassProgram, ReadonlyMap<ClassCode, ListedController>>()
  readonly #exceptions = new Map<Value, readonly Exception[]>()

  constructor(run: Interpreter, files: ReadonlySet<string>, moduleAt: (file: string) => Value) {
    this.#run = run
    this.#files = files
    this.#moduleAt = moduleAt
  }

  add(program: ClassProgram): void {
    this.#all.push(program)
  }

  /** Calls a function that starts a server with controllers; returns undefined for others. */
  start(name: string, given: readonly Given[], { file }: Call): Thing | undefined {
    if (!SERVER.test(name)) return undefined
    const run = this.#run
    const values = given.map(({ value }) => run.force(value))
    const on = values.find((value) => value instanceof Thing && !!value.router) ?? new Thing('server')
    if (!(on instanceof Thing)) return undefined
    run.routerOf(on)
    const option = (...names: readonly string[]) =>
      values.flatMap((value) => names.map((each) => fieldOf(run, value, each))).find((value) => value !== undefined)
    const controllers = option('controllers')
    this.add({
      on,
      file,
      prefix: option('routePrefix', 'rootPath'),
      ...(controllers !== undefined && { lists: [{ path: '', controllers }] }),
    })
    return on
  }

  /** `app.setGlobalPrefix('api', { exclude: ['health'] })`, `app.enableVersioning({ defaultVersion: '1' })` */
  set(on: Thing, name: string, [first, second]: readonly Given[], { file }: Call): Thing | undefined {
    // `fastify.register(bootstrap, { directory: './controllers', prefix: '/api' })`
    const plugin = name === 'register' && first ? this.#run.force(first.value) : undefined
    if (plugin instanceof Library && plugin.name === 'fastify-decorators.bootstrap') {
      this.add({ on, file, prefix: fieldOf(this.#run, second?.value, 'prefix') })
      return on
    }
    if (name !== 'setGlobalPrefix' && name !== 'enableVersioning') return undefined
    const known = this.#all.find((each) => each.on === on)
    const program: ClassProgram = known ?? { on, file }
    if (!known) this.add(program)
    if (name === 'enableVersioning') program.versions = first?.value ?? new Thing()
    else {
      program.prefix = first?.value
      program.except = fieldOf(this.#run, second?.value, 'exclude')
    }
    return on
  }

  /** Returns the controllers that the programs list, with all their modules. */
  listed(): ClassValue[] {
    return this.#all.flatMap((program) => Array.from(this.#controllersOf(program).values(), ({ type }) => type))
  }

  placesOf({ code, scope: { file } }: ClassValue): readonly ClassPlace[] {
    const listed = this.#all.flatMap((program) =>
      (this.#controllersOf(program).get(code)?.paths ?? []).map((path) => ({
        program: this.#withSettings(program),
        path,
      })),
    )
    // Scripts may start the program without its settings, just for its services.
    const hasSettings = ({ on, prefix, versions }: ClassProgram) =>
      prefix !== undefined || versions !== undefined || !!on.router?.mounts.length
    const served = listed.filter(({ program }) => hasSettings(program))
    if (listed.length > 0) return served.length > 0 ? served : listed
    const home = this.#homeOf(file)
    const near = this.#all.filter((program) => this.#homeOf(program.file) === home)
    const program = near.find(hasSettings) ?? near[0]
    if (!program) return [{ path: this.#settingsPrefix(file) }]
    // `mount: { '/rest': './controllers/*.ts' }`
    const [path = ''] = (program.lists ?? []).flatMap((list) => (this.#isOpen(list.controllers) ? [list.path] : []))
    return [{ program: this.#withSettings(program), path }]
  }

  /** Returns the paths of a route. The versions are those of its method or controller. */
  pathsOf({ program, path: module }: ClassPlace, given: Value | undefined, path: PathText, method: string): PathText[] {
    const run = this.#run
    const below = run.join([module, '/', path])
    const isExcept = program?.except !== undefined && this.#isExcept(program.except, below, method)
    const prefix = (!isExcept && program?.prefix !== undefined && run.textOf(program.prefix)) || ''
    return this.#versionsOf(program, given).map((version) => run.join([prefix, '/', version, '/', below]))
  }

  #versionsOf(program: ClassProgram | undefined, given: Value | undefined): PathText[] {
    const run = this.#run
    const options = program?.versions
    const type = run.force(fieldOf(run, options, 'type') ?? null)
    // Other types put the version into a header.
    if (options === undefined || (type instanceof Library && memberName(type.name) !== 'URI')) return ['']
    const sign = run.force(fieldOf(run, options, 'prefix') ?? 'v')
    const versions = given ?? fieldOf(run, options, 'defaultVersion') ?? null
    return itemsIn(run.force(versions)).map((each) => {
      const version = run.textOf(each)
      return version === undefined ? '' : run.join([sign === false ? '' : sign, version])
    })
  }

  /** Whether a route is one of those without the prefix: `'health'`, `{ path: 'files/*path', method: RequestMethod.GET }` */
  #isExcept(list: Value, path: PathText, method: string): boolean {
    if (typeof path !== 'string') return false
    const all = this.#exceptions.get(list) ?? itemsIn(this.#run.force(list)).flatMap((each) => this.#exception(each))
    this.#exceptions.set(list, all)
    const found = all.length > 0 ? joinPath(path).split('/') : []
    return all.some(
      ({ parts, only }) =>
        (only === undefined || only === 'ALL' || only === method) &&
        (parts.length === found.length || parts.at(-1) === '*') &&
        parts.every((part, at) => part === '*' || part === found[at] || part.startsWith(':')),
    )
  }

  #exception(given: Value): Exception[] {
    const text = this.#run.textOf(fieldOf(this.#run, given, 'path') ?? given)
    const only = this.#run.force(fieldOf(this.#run, given, 'method') ?? null)
    if (typeof text !== 'string') return []
    return [{ parts: joinPath(text).split('/'), ...(only instanceof Library && { only: memberName(only.name) }) }]
  }

  #controllersOf(program: ClassProgram): ReadonlyMap<ClassCode, ListedController> {
    const known = this.#listed.get(program)
    if (known) return known
    // The modules may need the settings that they load.
    this.#listed.set(program, new Map())
    const found =
      program.module === undefined
        ? new Map<ClassCode, ListedController>()
        : controllersBelow(this.#run, program.module)
    for (const { path, controllers } of program.lists ?? [])
      for (const each of itemsIn(this.#run.force(controllers))) {
        const type = this.#run.force(each)
        if (type instanceof ClassValue) addController(found, type, path)
      }
    this.#listed.set(program, found)
    return found
  }

  /** Whether a list has controllers that only the running program knows. */
  #isOpen(controllers: Value): boolean {
    const items = itemsIn(this.#run.force(controllers)).map((each) => this.#run.force(each))
    return !items.some((item) => item instanceof ClassValue)
  }

  /** Adds the settings that a function in another file makes for the same program. */
  #withSettings(program: ClassProgram): ClassProgram {
    const home = this.#homeOf(program.file)
    const others = this.#all.filter(({ file, module }) => module === undefined && this.#homeOf(file) === home)
    const from = (name: 'prefix' | 'versions') =>
      (program[name] === undefined ? others : [program]).find((each) => each[name])
    const [prefix, versions] = [from('prefix'), from('versions')]
    return { ...program, prefix: prefix?.prefix, except: prefix?.except, versions: versions?.versions }
  }

  #homeOf(file: string): string {
    for (let folder = posix.dirname(file); folder !== '.'; folder = posix.dirname(folder))
      if (START.some((name) => this.#files.has(posix.join(folder, name)))) return folder
    return '.'
  }

  /** Returns the prefix in the configuration of tsoa or Midway. */
  #settingsPrefix(from: string): PathText {
    const run = this.#run
    for (let folder = posix.dirname(from); ; folder = posix.dirname(folder)) {
      const file = SETTINGS.map((name) => posix.join(folder, name)).find((each) => this.#files.has(each))
      if (file !== undefined) {
        const settings = exportedSettings(run, this.#moduleAt(file))
        const paths = ['routes', 'spec', 'koa', 'express', 'egg', 'webFramework'].flatMap((name) => {
          const own = fieldOf(run, settings, name)
          return [fieldOf(run, own, 'basePath'), fieldOf(run, own, 'globalPrefix')]
        })
        return run.textOf(paths.find((path) => path !== undefined)) ?? ''
      }
      if (folder === '.') return ''
    }
  }
}

/** Returns the paths in the argument of a decorator; an empty one if there is none. */
export function pathsGiven(run: Interpreter, value: Value | undefined): PathText[] {
  const found = value === undefined ? '' : run.force(value)
  if (isText(found)) return [found]
  if (found instanceof Library) return [new Text([new Thing(memberName(found.name))])]
  const items = itemsIn(found)
  if (items[0] !== found) return items.flatMap((item) => pathsGiven(run, item))
  const option = ['path', 'url', 'route', 'prefix']
    .map((name) => fieldOf(run, found, name))
    .find((each) => each !== undefined)
  if (option !== undefined) return pathsGiven(run, option)
  const isObject = !(found instanceof Thing) || found.isRecord || !!found.type || found.fields.size > 0
  return isObject ? [''] : [new Text([found])]
}
