import type { Expression, Statement } from '../../program/code.ts'
import { foldersOf } from '../../program/folders.ts'
import type { Interpreter } from '../../program/language.ts'
import { isText, List, type PathText } from '../../program/values.ts'
import type { PythonModules, PythonSources } from './modules.ts'

const SETTINGS = /(?:settings|config|defaults?|constants?|env)/i
// They change the settings of the application, which are in another file.
const OVERRIDES = /(?:^|[^a-z])(?:test|e2e|cypress|ci|dev|development|local|debug|example)(?![a-z])[^/]*$/
const MOST_FILES = 12

export type Setting = PathText | List

/** Finds the value of a setting that is only known when the program runs: `app.config['API_PREFIX']`. */
export class Settings {
  readonly #run: Interpreter
  readonly #modules: PythonModules
  readonly #sources: PythonSources
  readonly #known = new Map<string, Setting | undefined>()
  constructor(run: Interpreter, modules: PythonModules, sources: PythonSources) {
    this.#run = run
    this.#modules = modules
    this.#sources = sources
  }

  /** `near` is the file that uses the setting: a repository may contain several programs. */
  find(name: string, near: string): Setting | undefined {
    const key = `${near.replace(/\/[^/]*$/, '')} ${name}`
    if (!this.#known.has(key)) {
      this.#known.set(key, undefined)
      this.#known.set(key, this.#read(name, near))
    }
    return this.#known.get(key)
  }

  #read(name: string, near: string): Setting | undefined {
    const files = this.#sources.filesWith([name]).filter((file) => SETTINGS.test(file))
    const isOverride = (file: string) => Number(OVERRIDES.test(file))
    const sorted = files
      .toSorted((a, b) => shared(b, near) - shared(a, near) || isOverride(a) - isOverride(b))
      .slice(0, MOST_FILES)
    for (const file of sorted) {
      const scope = this.#modules.load(file)
      const own = scope.own(name)
      const code = own === undefined ? valueNamed(this.#sources.codeOf(file).statements, name) : undefined
      const value = own ?? (code && this.#run.limited(() => this.#run.evaluate(code, scope)))
      const found = value === undefined ? undefined : this.#run.force(value)
      if (isText(found)) return found
      if (found instanceof List) return name === 'INSTALLED_APPS' ? this.#withOptional(found) : found
    }
    return undefined
  }

  /** Adds the applications next to those in a list, because each installation may choose others. */
  #withOptional(installed: List): List {
    const names = installed.items.filter((item) => typeof item === 'string')
    const packages = new Set(names.flatMap((name) => /^(\w+)\.\w+$/.exec(name)?.[1] ?? []))
    const files = foldersOf(this.#sources.all)
    const others = [...packages].flatMap((folder) =>
      files
        .names(folder)
        .flatMap((name) => (this.#sources.all.has(`${folder}/${name}/urls.py`) ? `${folder}.${name}` : [])),
    )
    return new List([...new Set([...names, ...others])])
  }
}

/** Returns the length of the common start of two paths. */
function shared(path: string, other: string): number {
  let at = 0
  while (at < path.length && path[at] === other[at]) at++
  return path.lastIndexOf('/', at)
}

/** Finds the attribute of a class, or the entry of a dictionary. */
function valueNamed(statements: readonly Statement[], name: string): Expression | undefined {
  for (const statement of statements) {
    if (statement.is === 'class') {
      const found = (statement.code.body ?? []).find(
        (each) => each.is === 'assign' && each.to.is === 'name' && each.to.name === name,
      )
      if (found?.is === 'assign' && found.value) return found.value
    }
    const value = statement.is === 'assign' ? statement.value : undefined
    const entries = value?.is === 'record' ? value.entries : []
    const entry = entries.find(({ key }) => key?.is === 'constant' && key.value === name)
    if (entry) return entry.value
  }
  return undefined
}
