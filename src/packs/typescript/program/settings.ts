import { posix } from 'node:path'
import type { Folders } from '../../program/folders.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { asDefault } from '../../program/operations.ts'
import { ClassValue, FunctionValue, itemsIn, Library, ModuleValue, Thing, type Value } from '../../program/values.ts'
import { memberName } from '../../shared/member-name.ts'
import { fieldOf } from './decorators.ts'
import type { ScriptModules } from './modules.ts'

const DEFAULTS = /^default\.(?:[cm]?[jt]s|json5?|ya?ml)$/

/** Finds the settings that libraries load for a program. The environment may contain other values. */
export class Settings {
  readonly #modules: () => ScriptModules
  readonly #folders: Folders
  /** The functions that return the settings of NestJS. */
  readonly #loaded: Value[] = []

  readonly #readModules: () => unknown

  /** `readModules` evaluates the modules of NestJS, which load the settings. */
  constructor(modules: () => ScriptModules, folders: Folders, readModules: () => unknown) {
    this.#modules = modules
    this.#folders = folders
    this.#readModules = readModules
  }

  /** Calls the functions of libraries for settings; returns undefined for others. */
  call(run: Interpreter, name: string, [first, second]: readonly Given[], { file }: Call): Value | undefined {
    const key =
      /^(?:config\.get|@nestjs\/config\.registerAs)$/.test(name) && first ? run.textOf(first.value) : undefined
    if (name === '@nestjs/config.ConfigModule.forRoot') this.#loaded.push(fieldOf(run, first?.value, 'load') ?? null)
    if (typeof key !== 'string') return undefined
    if (name === 'config.get') return this.#defaultOf(run, file, key) ?? new Thing(key)
    const settings = new Thing(key)
    settings.fields.set(key, exportedSettings(run, second?.value ?? null))
    return settings
  }

  /** Returns the value of a key in a map or in the settings, or the instance of a class: `app.get(ConfigService)` */
  valueIn(run: Interpreter, on: Thing, key: Value, otherwise: Value | undefined): Value | undefined {
    const found = run.force(key)
    if (found instanceof ClassValue) return run.instanceOf(found)
    if (found instanceof Library) return new Thing(memberName(found.name), found)
    const name = run.textOf(found)
    if (typeof name !== 'string') return undefined
    const own = on.fields.get(name)
    if (own !== undefined || !/^[\w$.]+$/.test(name)) return own
    const setting = new Thing(name)
    setting.later = () => {
      this.#readModules()
      const all = this.#loaded.flatMap((each) => itemsIn(run.force(each)))
      const values = all.map((each) => settingIn(run, exportedSettings(run, each), name))
      return asDefault(values.find((value) => value !== undefined) ?? otherwise ?? new Thing(name))
    }
    return setting
  }

  /** Returns what the library `config` reads from `config/default.json` in the folder of the program. */
  #defaultOf(run: Interpreter, from: string, name: string): Value | undefined {
    for (let folder = posix.dirname(from); ; folder = posix.dirname(folder)) {
      const config = posix.join(folder, 'config')
      for (const file of this.#folders.names(config).filter((each) => DEFAULTS.test(each))) {
        const found = settingIn(run, exportedSettings(run, this.#modules().at(posix.join(config, file))), name)
        if (found !== undefined) return asDefault(found)
      }
      if (folder === '.') return undefined
    }
  }
}

/** Returns the object that a module exports or that its function returns: `export default () => ({ port: 80 })` */
export function exportedSettings(run: Interpreter, given: Value): Value {
  const module = run.force(given)
  const found = run.force(module instanceof ModuleValue ? (module.member('default') ?? module) : module)
  return found instanceof FunctionValue ? run.force(run.apply(found, [], undefined)) : found
}

/** Returns the value of `api.prefix` in `{ api: { prefix: '/api' } }`. */
const settingIn = (run: Interpreter, settings: Value, name: string): Value | undefined =>
  name.split('.').reduce<Value | undefined>((value, part) => {
    const found = value === undefined ? undefined : run.force(value)
    return found instanceof Thing || found instanceof ModuleValue ? found.fields.get(part) : undefined
  }, settings)
