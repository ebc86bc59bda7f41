import { posix } from 'node:path'
import type { Folders } from '../../program/folders.ts'
import type { Interpreter } from '../../program/language.ts'
import { asDefault } from '../../program/operations.ts'
import { ModuleValue, Thing, type Value } from '../../program/values.ts'
import type { ScriptModules } from './modules.ts'

const DEFAULTS = /^default\.(?:[cm]?[jt]s|json5?|ya?ml)$/

/** Returns what the library `config` reads from `config/default.json` in the folder of a program. */
export function defaultSetting(
  run: Interpreter,
  modules: ScriptModules,
  folders: Folders,
  from: string,
  name: string,
): Value | undefined {
  for (let folder = posix.dirname(from); ; folder = posix.dirname(folder)) {
    const config = posix.join(folder, 'config')
    for (const file of folders.names(config).filter((each) => DEFAULTS.test(each))) {
      const module = run.force(modules.at(posix.join(config, file)))
      const found = settingIn(run, module instanceof ModuleValue ? (module.member('default') ?? module) : module, name)
      // The environment may contain another value.
      if (found !== undefined) return asDefault(found)
    }
    if (folder === '.') return undefined
  }
}

/** Returns the value of `api.prefix` in `{ api: { prefix: '/api' } }`. */
export const settingIn = (run: Interpreter, settings: Value, name: string): Value | undefined =>
  name.split('.').reduce<Value | undefined>((value, part) => {
    const found = value === undefined ? undefined : run.force(value)
    return found instanceof Thing || found instanceof ModuleValue ? found.fields.get(part) : undefined
  }, settings)
