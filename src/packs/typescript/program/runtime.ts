/*
 * Stands in for Node.js and the language's built-ins while a program is interpreted, so that
 * folder listings, globs and list operations yield values from which routes can follow.
 * callRuntime answers calls by library name, and callMethod answers methods on a value that
 * already exists, passing texts to callOnText and lists to callOnList. Files are looked up in
 * Folders, never on disk, and inRepository maps between paths that start with ROOT and paths in
 * the repository. In both entry points undefined means that the result isn't known, which differs
 * from null, false or an empty list.
 */
import { posix } from 'node:path'
import { type Folders, filesLike } from '../../program/folders.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import {
  ClassValue,
  FunctionValue,
  isText,
  itemsIn,
  Library,
  List,
  ModuleValue,
  recordOf,
  Thing,
  type Value,
} from '../../program/values.ts'
import { ROOT } from './modules.ts'

/**
 * Longer listings of readdir are cut to this length rather than rejected.
 */
const MOST_FILES = 500

/** Whether a path in the repository is that of a file. */
export const isFile = (folders: Folders, path: string): boolean =>
  folders.names(posix.dirname(path)).includes(posix.basename(path)) && folders.below(path).length === 0

/** Returns the path in the repository. Relative paths belong to the folder in which the program starts. */
export function inRepository(path: Value | undefined, folders: Folders, file: string): string | undefined {
  if (typeof path !== 'string') return undefined
  // Drops a trailing slash so that `routes/` equals `routes`; the lookbehind keeps a lone `/`.
  const whole = posix.normalize(path).replace(/(?<=.)\/$/, '')
  if (whole === ROOT) return '.'
  // Paths below ROOT are only shortened, not looked up, so the result may name something that
  // doesn't exist. Relative paths below are returned only if something is found.
  if (whole.startsWith(`${ROOT}/`)) return whole.slice(ROOT.length + 1)
  if (whole.startsWith('/')) return undefined
  // The starting folder isn't known, so each folder from that of the file upwards is tried, and
  // the nearest match wins. For `routes` in `api/src/app.ts` these are `api/src/routes`,
  // `api/routes` and `routes`. The loop ends at `.`, so `file` must be relative to the repository.
  for (let folder = posix.dirname(file); ; folder = posix.dirname(folder)) {
    const found = posix.join(folder, whole)
    if (folders.below(found.replace(/\/?[^/]*[*{].*/s, '')).length > 0 || isFile(folders, found)) return found
    if (folder === '.') return undefined
  }
}

const thingWith = (fields: Readonly<Record<string, Value>>): Thing => {
  const thing = new Thing()
  for (const [name, value] of Object.entries(fields)) thing.fields.set(name, value)
  return thing
}

/** A function that returns a constant. */
const always = (value: boolean) => new Library(`${value}`)

/** Calls functions of Node.js and of the language; returns undefined for others. */
export function callRuntime(
  run: Interpreter,
  name: string,
  given: readonly Given[],
  call: Call,
  folders: Folders,
): Value | undefined {
  const values = given.map(({ value }) => value)
  // A function, so that only the cases that need texts ask for them.
  const texts = () => values.map((value) => run.textOf(value))
  const [first = null] = values
  // Maps variants of a library to one name, so that each function needs one case:
  // `fs/promises.readdir` becomes `fs.readdir`, and `lodash/merge` and `lodash-es.merge` become
  // `lodash.merge`. Other names stay as they are.
  const own = name
    .replace(/^(?:path\.posix|path\/posix)\./, 'path.')
    .replace(/^(?:fs-extra|fs\/promises|fs\.promises|graceful-fs)\./, 'fs.')
    .replace(/^(?:lodash\/|(?:lodash-es|es-toolkit|es-toolkit\/compat)\.)/, 'lodash.')
  switch (own) {
    case 'path.join':
    case 'path.resolve': {
      const parts = texts()
      // With a part that isn't text there is no path to normalize, so the values are joined as
      // they are and segments like `..` remain.
      if (!parts.every((part) => typeof part === 'string')) return run.join(values, '/')
      if (own === 'path.resolve') return posix.resolve(ROOT, ...parts)
      // The results of `glob` are whole paths here.
      const start = parts.findLastIndex((part) => part.startsWith(ROOT))
      // Everything before the last part that starts with ROOT is dropped, since joining a folder
      // with a whole path would repeat the folder. Without such a part the index is -1, and
      // Math.max keeps all parts.
      return posix.join(...parts.slice(Math.max(0, start)))
    }
    case 'path.basename':
    case 'path.dirname':
    case 'path.extname':
    case 'path.normalize':
    case 'path.relative': {
      const [path, other] = texts()
      if (typeof path !== 'string') return path
      // The second argument is a suffix to remove for `basename`, where an unknown one is ignored,
      // but the target for `relative`, which has no result without it.
      if (own === 'path.basename') return posix.basename(path, typeof other === 'string' ? other : undefined)
      if (own === 'path.relative') return typeof other === 'string' ? posix.relative(path, other) : undefined
      return own === 'path.dirname'
        ? posix.dirname(path)
        : own === 'path.extname'
          ? posix.extname(path)
          : posix.normalize(path)
    }
    case 'path.parse': {
      const [path] = texts()
      return typeof path === 'string' ? thingWith({ ...posix.parse(path) }) : undefined
    }
    // File URLs are represented by plain paths, as in the fields of `URL` below, so there is
    // nothing to convert.
    case 'url.fileURLToPath':
    case 'url.pathToFileURL':
      return first
    case 'URL': {
      const [path, base] = texts()
      if (typeof path !== 'string' || typeof base !== 'string' || !base.startsWith(ROOT)) return undefined
      // The last segment of the base is replaced, as in URLs: `./routes` with the base
      // `src/app.ts` below ROOT leads to `src/routes` below ROOT.
      const file = posix.resolve(posix.dirname(base), path)
      return thingWith({ pathname: file, href: file })
    }
    // entryOf stores `isDirectory` and `isFile` as libraries named after their answer, so calling
    // one of them arrives here.
    case 'true':
    case 'false':
      return own === 'true'
    case 'process.cwd':
      return ROOT
    case 'fs.readdirSync':
    case 'fs.readdir': {
      const folder = inRepository(run.textOf(first) as Value, folders, call.file)
      if (folder === undefined) return undefined
      const options = run.force(values[1] ?? null)
      const has = (option: string) => options instanceof Thing && options.fields.get(option) === true
      // Recursive names are relative to the listed folder: for `src`, the first 4 characters of
      // `src/routes/a.ts` are cut, which leaves `routes/a.ts`. Paths below `.` have no prefix to
      // cut.
      const names = has('recursive')
        ? folders.below(folder).map((file) => file.slice(folder === '.' ? 0 : folder.length + 1))
        : folders.names(folder)
      const listed = names.slice(0, MOST_FILES)
      return new List(has('withFileTypes') ? listed.map((each) => entryOf(folders, folder, each)) : [...listed])
    }
    case 'fs.statSync':
    case 'fs.lstatSync':
    case 'fs.stat': {
      const path = inRepository(run.textOf(first) as Value, folders, call.file)
      return path === undefined ? undefined : entryOf(folders, posix.dirname(path), posix.basename(path))
    }
    case 'fs.existsSync': {
      const path = run.textOf(first)
      // Only paths below ROOT get an answer; for others, false could wrongly skip code that
      // depends on the file.
      if (typeof path !== 'string' || !path.startsWith(`${ROOT}/`)) return undefined
      const file = path.slice(ROOT.length + 1)
      // Folders exist if a file lies below them. The added slash keeps `src/route` from matching
      // `src/routes/a.ts`.
      return folders.below(posix.dirname(file)).some((each) => each === file || each.startsWith(`${file}/`))
    }
    case 'glob':
    case 'glob.sync':
    case 'glob.globSync':
    case 'glob.glob':
    case 'glob.glob.sync':
    case 'fast-glob':
    case 'fast-glob.sync':
    case 'fast-glob.glob':
    case 'globby':
    case 'globby.globby':
    case 'globby.globbySync':
    case 'tinyglobby.glob':
    case 'tinyglobby.globSync': {
      const options = run.force(values[1] ?? null)
      const folder = options instanceof Thing ? run.textOf(options.fields.get('cwd')) : undefined
      // The first argument may be one pattern or a list of them; patterns that aren't text add no
      // files.
      const found = itemsIn(run.force(first)).flatMap((each) => {
        const glob = run.textOf(each)
        return typeof glob === 'string'
          ? filesOf(typeof folder === 'string' ? posix.join(folder, glob) : glob, folders, call.file)
          : []
      })
      const isWhole = typeof folder !== 'string'
      // Without `cwd` the results start with ROOT, which `path.join` above relies on and
      // inRepository can map back. With `cwd` at `src` below ROOT, `src/routes/a.ts` becomes
      // `routes/a.ts`.
      return new List(found.map((file) => (isWhole ? `${ROOT}/${file}` : posix.relative(folder, `${ROOT}/${file}`))))
    }
    case 'Object.entries':
    case 'Object.keys':
    case 'Object.values': {
      const value = run.force(first)
      if (value instanceof List)
        return own === 'Object.values'
          ? value
          : new List(
              value.items.map((item, index) => (own === 'Object.keys' ? `${index}` : new List([`${index}`, item]))),
            )
      const entries = value instanceof Thing || value instanceof ModuleValue ? [...value.fields] : []
      // An object without fields may be one whose fields aren't known, so the result is unknown
      // instead of an empty list. isUnknownList later accepts things with a type named `Object.…`.
      if (entries.length === 0) return undefined
      if (own === 'Object.keys') return new List(entries.map(([key]) => key))
      return new List(entries.map(([key, each]) => (own === 'Object.values' ? each : new List([key, each]))))
    }
    case 'Object.assign':
      return assign(run, values, 1)
    case 'deepmerge':
    case 'lodash.merge':
      return assign(run, values)
    case 'lodash.defaults':
    case 'lodash.defaultsDeep':
      // The first objects count.
      return assign(run, [recordOf([]), ...values.toReversed()], own.endsWith('Deep') ? undefined : 1)
    case 'Object.freeze':
    case 'Array.from':
    case 'Promise.all':
    case 'Promise.resolve':
    case 'Promise.allSettled':
    case 'Reflect.construct': {
      const mapped = own === 'Array.from' && values[1] !== undefined ? run.force(values[1]) : undefined
      // Promises count as their values and nothing is copied, so the first argument itself is the
      // result. `Array.from(list, fn)` runs as `list.map(fn)`, for which slice makes the function
      // the first argument.
      return mapped === undefined ? first : callMethod(run, run.force(first), 'map', given.slice(1), call)
    }
    case 'lodash.sortBy':
    case 'lodash.orderBy':
      return first
    case 'Array.isArray': {
      const value = run.force(first)
      // A thing without type, router and fields could still turn out to be a list, so the answer
      // stays open.
      return value instanceof List
        ? true
        : value instanceof Thing && !value.type && !value.router && value.fields.size === 0
          ? undefined
          : false
    }
    case 'String':
      return run.textOf(first)
    case 'RegExp': {
      const [source, flags] = texts()
      // patternIn reads these fields back; without a known source it finds no pattern.
      const pattern = new Thing('', new Library('RegExp'))
      if (typeof source === 'string') pattern.fields.set('source', source)
      if (typeof flags === 'string') pattern.fields.set('flags', flags)
      return pattern
    }
    case 'Map':
    case 'Set': {
      const list = run.force(first)
      if (!(list instanceof List)) return own === 'Set' ? new List([]) : new Thing()
      // A Set is the given list itself, so duplicates stay. A Map becomes a thing with its keys as
      // fields, which leaves out entries whose key isn't text.
      if (own === 'Set') return list
      const map = new Thing()
      for (const item of list.items) {
        const pair = run.force(item)
        const key = pair instanceof List ? run.textOf(pair.items[0]) : undefined
        if (typeof key === 'string') map.fields.set(key, (pair as List).items[1] ?? null)
      }
      return map
    }
    case 'Array':
      return new List([])
    default:
      return undefined
  }
}

/** Sets the fields of all other objects in the first one. `levels` is 1 if their own objects stay as they are. */
function assign(run: Interpreter, [first = null, ...others]: readonly Value[], levels = 5): Value {
  const target = run.force(first)
  if (!(target instanceof Thing)) return first
  for (const value of others) {
    const from = run.force(value)
    if (!(from instanceof Thing || from instanceof ModuleValue)) continue
    for (const [key, each] of from.fields) {
      // With more than one level, records on both sides are merged: `{ a: { x: 1 } }` and `{ a: {
      // y: 2 } }` give `{ a: { x: 1, y: 2 } }`, but `{ a: { y: 2 } }` with one level. Counting
      // down also ends the recursion for objects that contain themselves.
      const own = levels > 1 ? run.force(target.fields.get(key) ?? null) : null
      target.fields.set(key, own instanceof Thing && own.isRecord ? assign(run, [own, each], levels - 1) : each)
    }
  }
  return target
}

function filesOf(glob: string, folders: Folders, file: string): readonly string[] {
  // The program may look for the compiled files.
  const path = inRepository(glob, folders, file) ?? inRepository(glob.replace(/^(?:build|dist)\//, ''), folders, file)
  return path === undefined ? [] : filesLike(folders, path)
}

/**
 * A name counts as a folder if something lies below it and as a file otherwise, without a check
 * that it exists. As in Node.js, `path` and `parentPath` hold the containing folder, not the
 * entry.
 */
function entryOf(folders: Folders, folder: string, name: string): Thing {
  const isFolder = folders.below(posix.join(folder, name)).length > 0
  return thingWith({
    name,
    path: `${ROOT}/${folder}`,
    parentPath: `${ROOT}/${folder}`,
    isDirectory: always(isFolder),
    isFile: always(!isFolder),
  })
}

/** Returns a pattern of the program, unless it could take long. */
function patternIn(value: Value): RegExp | undefined {
  if (!(value instanceof Thing) || !(value.type instanceof Library) || value.type.name !== 'RegExp') return undefined
  const [source, flags = ''] = [value.fields.get('source'), value.fields.get('flags')]
  if (typeof source !== 'string' || typeof flags !== 'string') return undefined
  // The pattern will run in this process, where nested repetition can backtrack for very long.
  // `(a+)+` is refused for the repeated group, while `\[(\w+)\]` passes with a single repetition.
  // Escaped signs count as well.
  if (source.length > 200 || /\)[*+{]/.test(source) || (source.match(/[*+{]/g)?.length ?? 0) > 2) return undefined
  try {
    // Invalid sources or flags throw here and then count as no pattern.
    return new RegExp(source, flags)
  } catch {
    return undefined
  }
}

/** Whether an object may be a list whose items aren't known. */
const isUnknownList = (on: Value): boolean =>
  on instanceof Thing &&
  !on.router &&
  on.fields.size === 0 &&
  (!on.type || (on.type instanceof Library && on.type.name.startsWith('Object.')))

/** Calls a method of a list, a string or a function. */
export function callMethod(
  run: Interpreter,
  on: Value,
  name: string,
  given: readonly Given[],
  call: Call,
): Value | undefined {
  // `router[method].apply(router, ['/orders', list])`
  const isOfRouter = on instanceof Thing && !!on.memberOf && run.language.isRouterMethod(on.memberOf.name)
  if (on instanceof FunctionValue || on instanceof ClassValue || isOfRouter) {
    // The bound object and arguments are ignored. `call` and `apply` below also skip their first
    // argument, the value for `this`.
    if (name === 'bind') return on
    if (name === 'call') return run.invoke(on, given.slice(1), call)
    if (name === 'apply') {
      const list = given[1] && run.force(given[1].value)
      const items = list instanceof List ? list.items : []
      return run.invoke(
        on,
        items.map((value) => ({ value, code: given[1]!.code })),
        call,
      )
    }
    return undefined
  }
  if (typeof on === 'string') return callOnText(run, on, name, given)
  if (on instanceof List) return callOnList(run, on, name, given, call)
  if (!/^(?:map|flatMap)$/.test(name) || given.length !== 1 || !isUnknownList(on)) return undefined
  // `Object.keys(config.shops).map((shop) => ({ path: '/' + shop, … }))`
  const items = new Thing(name)
  // The callback isn't run yet. When it is, the empty list makes callOnList pass one placeholder,
  // so the callback describes a typical item.
  items.later = () => callOnList(run, new List([]), name, given, call) ?? null
  return items
}

function callOnText(run: Interpreter, on: string, name: string, given: readonly Given[]): Value | undefined {
  const values = given.map(({ value }) => run.force(value))
  const [first = null, second = null] = values
  const pattern = patternIn(first)
  switch (name) {
    case 'replace':
    case 'replaceAll': {
      const by = typeof second === 'string' ? second : undefined
      if (by === undefined || !(pattern || typeof first === 'string')) return on
      // Here `$1` in the replacement is expanded: `/orders/[id]` with `/\[(\w+)\]/g` and `:$1`
      // becomes `/orders/:id`. For a text to replace, the function below inserts `$` signs
      // literally.
      if (pattern) return on.replace(pattern, by)
      if (name === 'replace') return on.replace(first as string, () => by)
      return run.join(on.split(first as string), by)
    }
    case 'match':
    case 'test':
      // Only whether it matches is known, not the groups. patternIn creates a new RegExp per call,
      // so no `lastIndex` carries over with the flag `g`.
      return pattern ? pattern.test(on) : undefined
    case 'split':
      return pattern || typeof first === 'string' ? new List(on.split(pattern ?? (first as string))) : undefined
    case 'startsWith':
    case 'endsWith':
    case 'includes':
      return typeof first === 'string' ? on[name](first) : undefined
    case 'indexOf':
    case 'lastIndexOf':
      return typeof first === 'string' ? on[name](first) : undefined
    case 'slice':
    case 'substring':
    case 'substr':
      if (typeof first !== 'number' || !(second === null || typeof second === 'number')) return on
      // null must become undefined, because `slice(1, null)` would end at 0 and return an empty
      // text.
      return on[name](first, second ?? undefined)
    case 'concat':
      return run.join([on, ...values])
    case 'toLowerCase':
    case 'toUpperCase':
    case 'trim':
    case 'toString':
      return on[name]()
    case 'toLocaleLowerCase':
      // Avoids a result that depends on the locale of the machine.
      return on.toLowerCase()
    default:
      return undefined
  }
}

/**
 * Limits how often a callback runs for one list; methods without callbacks use all items.
 */
const MOST_ITEMS = 500

function callOnList(run: Interpreter, on: List, name: string, given: readonly Given[], call: Call): Value | undefined {
  const [first] = given
  const each = (item: Value, index: number): Value => {
    if (!first) return null
    const code = first.code
    return run.invoke(
      first.value,
      [
        { value: item, code },
        { value: index, code },
      ],
      call,
    )
  }
  const flat = (item: Value) => itemsIn(run.force(item))
  // Only a definite false drops an item, so items with an unknown condition stay.
  const isIncluded = (item: Value, index: number) => run.force(each(item, index)) !== false
  // An empty list counts as one whose items aren't known. A placeholder of the list's type lets
  // callbacks run once, so that routes they add are still found.
  const items = on.items.length > 0 ? on.items.slice(0, MOST_ITEMS) : [new Thing('', on.type)]
  const isUnknown = on.items.length === 0
  switch (name) {
    case 'forEach':
      for (const [index, item] of items.entries()) {
        const result = each(item, index)
        // The function may load a file that registers something.
        if (typeof item === 'string' && item.startsWith(ROOT)) run.force(result)
      }
      return null
    case 'map':
      return new List(items.map(each), on.type)
    case 'flatMap':
      return new List(items.map(each).flatMap(flat))
    case 'filter':
      return isUnknown ? on : new List(items.filter(isIncluded), on.type)
    case 'find':
      return isUnknown ? items[0] : (items.find(isIncluded) ?? null)
    case 'reduce': {
      let result: Value = given[1]?.value ?? new Thing()
      const code = first?.code ?? call.code
      // Each result is forced before the next round, since the callback may call methods on it, as
      // in `(app, route) => app.use(route)`. An unknown list yields the start value.
      if (!isUnknown)
        for (const item of items)
          result = run.force(
            run.invoke(
              first?.value ?? null,
              [
                { value: result, code },
                { value: item, code },
              ],
              call,
            ),
          )
      return result
    }
    case 'push':
    case 'unshift':
    case 'add':
      on.add(given.map(({ value }) => value))
      // Returning the list allows chains such as `set.add(a).add(b)`.
      return on
    case 'concat':
      return new List([...on.items, ...given.flatMap(({ value }) => flat(value))], on.type)
    case 'flat':
      return new List(on.items.flatMap(flat))
    case 'join': {
      const text = given.length > 0 ? run.textOf(first?.value) : ','
      // Without known items or a known separator, an empty thing stands for the unknown text.
      return isText(text) && !isUnknown ? run.join(on.items, text) : new Thing()
    }
    case 'includes':
      // One item that isn't text could equal the searched value, so the answer is given only if
      // all are texts.
      return on.items.every(isText) ? on.items.some((item) => item === run.force(first?.value ?? null)) : undefined
    case 'pop':
    case 'at':
      // `pop` and `shift` read an item without removing it, so later loops still see the whole
      // list.
      return on.items.at(name === 'pop' ? -1 : Number(first?.value ?? 0))
    case 'shift':
      return on.items[0]
    case 'slice': {
      const [start, end] = given.map(({ value }) => run.force(value))
      // If the start isn't known, all items stay rather than losing some.
      if (typeof start !== 'number' || isUnknown) return on
      return new List(on.items.slice(start, typeof end === 'number' ? end : undefined), on.type)
    }
    case 'sort':
    case 'reverse':
    case 'values':
    case 'toSorted':
    case 'then':
      // The order of the items isn't computed, and the same list is returned, not a copy.
      return on
    case 'entries':
      return new List(on.items.map((item, index) => new List([index, item])))
    default:
      return undefined
  }
}
