/*
 * Evaluates calls to Python's built-in functions, parts of its standard library, and the methods
 * of texts, lists and dictionaries, using the interpreter's own values. A function is picked by
 * its full name, and methods called through `pathlib.Path` go on to the code for texts. Two
 * results must stay apart: undefined means that the call isn't handled here or has no answer,
 * while an empty `Thing` is a value that exists but isn't known. Python's `None` is null.
 * Arguments may be unevaluated, so they are forced before their kind is tested. Methods that
 * change a list or dictionary change the given object itself, so later reads of it see the change.
 */
import { posix } from 'node:path'
import { type Folders, filesLike } from '../../program/folders.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { asDefault, truth } from '../../program/operations.ts'
import { trimmed } from '../../program/trimmed.ts'
import {
  ClassValue,
  entriesOf,
  isText,
  itemsIn,
  List,
  recordOf,
  Text,
  Thing,
  type Value,
} from '../../program/values.ts'
import { argumentOf, textFrom, valueGiven } from './arguments.ts'

/**
 * The operators are in this list because they arrive as calls with these names. Being listed
 * doesn't promise a result: `print` has no case in `callStandard` and gives undefined, and `map`
 * and `filter` are left to `callWithFunction`.
 */
export const BUILT_IN = new Set(
  (
    '% | / str int float len list dict tuple set frozenset sorted reversed enumerate zip range map filter getattr setattr ' +
    'hasattr isinstance issubclass type print vars dir any all bool iter next min max sum open repr id callable object ' +
    'Exception ValueError property staticmethod classmethod __import__'
  ).split(' '),
)

/**
 * Takes any number of items, not just two: `os.walk` and `pkgutil` build triples with it.
 */
const pair = (...items: Value[]) => new List(items)
/**
 * Routers and things with a type also have fields, but these aren't entries over which code could
 * iterate.
 */
const isDictionary = (value: Value): value is Thing => value instanceof Thing && !value.router && !value.type

export const keysOf = (dictionary: Thing): Value[] => entriesOf(dictionary).map(([key]) => key)

/** Returns the values over which code iterates: the items of a list, or the keys of a dictionary. */
function iterated(run: Interpreter, value: Value | undefined): Value[] | undefined {
  // A dictionary without entries gives undefined, because it looks the same as an unknown value.
  // An empty list is certain and gives no items.
  const found = value === undefined ? undefined : run.force(value)
  if (found instanceof List) return found.items
  return found instanceof Thing && found.fields.size > 0 && isDictionary(found) ? keysOf(found) : undefined
}

/**
 * Items that can't be read become an unknown value instead of undefined, which would mean that the
 * function isn't handled.
 */
const listOr = (items: Value[] | undefined): Value => (items ? new List(items) : new Thing())

/** Calls a function of the language or its standard library; undefined for all others. */
export function callStandard(
  run: Interpreter,
  folders: Folders,
  name: string,
  given: readonly Given[],
): Value | undefined {
  const values = given.map(({ value }) => value)
  const [first = null, second = null] = values
  switch (name) {
    case '%':
      return formatted(run, first, second)
    case '|': {
      // `None` on one side leaves the other. A chain of texts grows one list: `'a' | 'b' | 'c'`
      // first gives a list of `'a'` and `'b'`, to which the second operator adds `'c'`.
      const [left, right] = [run.force(first), run.force(second)]
      if (left === null || right === null) return left ?? right
      if (isText(left) && isText(right)) return pair(left, right)
      if (left instanceof List) return new List([...left.items, right])
      if (left instanceof Thing && right instanceof Thing && left.fields.size > 0)
        return recordOf([...left.fields, ...right.fields])
      return left
    }
    case '/':
      return run.join([first, second], '/')
    case 'str':
      return textFrom(run, first) ?? first
    case 'int': {
      const text = textFrom(run, first)
      // Only a text that starts with a digit is converted: `'8080'` becomes 8080. Everything else
      // is passed on as it was given.
      return typeof text === 'string' && /^\d/.test(text) ? Number.parseInt(text, 10) : first
    }
    case 'len':
      return iterated(run, first)?.length
    case 'list':
    case 'tuple':
    case 'set':
    case 'sorted':
    case 'iter':
    case 'frozenset':
    case 'collections.deque':
      // Without arguments this is a new list that the program can fill. Otherwise the items are
      // copied, so that adding to the new list leaves the source alone. Nothing here sorts or
      // removes duplicates.
      return values.length === 0 ? new List([]) : listOr(iterated(run, first)?.slice())
    case 'reversed':
      return listOr(iterated(run, first)?.toReversed())
    case 'dict':
    case 'collections.defaultdict':
    case 'collections.OrderedDict': {
      // In `dict(prefix=orders)` the first value belongs to a keyword. Without this check, the
      // fields of `orders` would be copied as if it were the source dictionary.
      const source = given[0]?.name === undefined ? run.force(first) : undefined
      return recordOf([...(source instanceof Thing ? source.fields : []), ...namedValues(given)])
    }
    case 'enumerate':
      return listOr(iterated(run, first)?.map((item, index) => pair(index, item)))
    case 'zip': {
      const lists = values.map((value) => iterated(run, value) ?? [])
      // The first list sets the length, and gaps in the others become unknown values. With three
      // items and two, the third pair ends in an unknown value, so a list that can't be read
      // doesn't remove the rest.
      return new List((lists[0] ?? []).map((_, index) => pair(...lists.map((list) => list[index] ?? new Thing()))))
    }
    case 'itertools.chain':
      return new List(values.flatMap((value) => iterated(run, value) ?? []))
    case 'itertools.chain.from_iterable':
      return listOr(iterated(run, first)?.flatMap((value) => iterated(run, value) ?? []))
    case 'setattr': {
      const [on, key] = [run.force(first), run.force(second)]
      // Attributes of a class are kept in its statics, those of other things in their fields. A
      // key that isn't a plain text is ignored.
      const fields = on instanceof ClassValue ? on.statics : on instanceof Thing ? on.fields : undefined
      if (typeof key === 'string') fields?.set(key, values[2] ?? null)
      return null
    }
    case 'os.path.join': {
      // Only plain texts can be normalized: `'app/views'`, `'..'` and `'urls.py'` give
      // `'app/urls.py'`. If a part is unknown, the parts are just joined, which keeps that part in
      // the result.
      const parts = values.map((value) => known(run, value))
      if (parts.every((part) => part !== undefined)) return posix.join(...parts)
      return run.join(values, '/')
    }
    case 'urllib.parse.urljoin':
      return run.join([first, second], '/')
    case 'urllib.parse.urlparse':
    case 'urllib.parse.urlsplit': {
      const url = run.force(first)
      return isText(url) ? url : undefined
    }
    case 'jupyterhub.utils.url_path_join':
    case 'jupyter_server.utils.url_path_join':
    case 'notebook.utils.url_path_join':
      return run.join(values, '/')
    case 'os.path.abspath':
    case 'os.path.realpath':
    case 'os.path.normpath':
    case 'pathlib.Path':
    case 're.escape':
    case 'copy.copy':
    case 'copy.deepcopy':
      return first
    case 'typing.cast':
      return second
    // `type('Orders', (OrderViewSet,), {'queryset': orders})` is a class with these bases.
    case 'type':
      // The first base that is a class stands in for the new class, so the attributes in the third
      // argument aren't read. With one argument, `type` asks for the type of a value, which gives
      // undefined.
      return values.length === 3
        ? iterated(run, second)?.find((base) => run.force(base) instanceof ClassValue)
        : undefined
    // Most programs use this to write the parameters of a path in another way.
    case 're.sub':
      return values[2]
    case 'os.path.dirname':
    case 'os.path.basename': {
      const path = known(run, first)
      return path === undefined ? undefined : textMember(path, name.endsWith('dirname') ? 'parent' : 'name')
    }
    case 'os.path.splitext': {
      const path = known(run, first)
      if (path === undefined) return undefined
      const end = posix.extname(path)
      // `'app/urls.py'` gives `'app/urls'` and `'.py'`. The end is computed from the length
      // because a negative index would be zero for a path without extension, and would cut away
      // the whole path.
      return pair(path.slice(0, path.length - end.length), end)
    }
    case 'os.listdir': {
      const folder = run.force(first)
      return typeof folder === 'string' ? new List([...folders.names(folder)]) : undefined
    }
    case 'os.walk': {
      const folder = run.force(first)
      return typeof folder === 'string' ? new List(foldersIn(folders, folder)) : undefined
    }
    case 'glob.glob':
      return matching(run, folders, first)
    case 'pkgutil.iter_modules':
    case 'pkgutil.walk_packages': {
      const path = run.force(first)
      // `__path__` is a list of folders, of which the first is used. An empty list ends in null
      // here, and so in undefined below.
      const folder = path instanceof List ? run.force(path.items[0] ?? null) : path
      if (typeof folder !== 'string') return undefined
      const prefix = textFrom(run, argumentOf(given, 'prefix', 1)?.value) ?? ''
      return new List(
        modulesIn(folders.names(folder)).map((module) => {
          // The order is that of Python's module information: finder, name, and whether it is a
          // package. Loops unpack all three, so the unknown finder needs its place. With the
          // prefix `'app.'`, the module `orders` is named `'app.orders'`.
          const found = pair(new Thing(), run.join([prefix, module]), false)
          return found
        }),
      )
    }
    default: {
      // `Path.iterdir(folder)`
      const [, method] = /^pathlib\.Path\.(\w+)$/.exec(name) ?? []
      // Called on the class, the method gets its path as the first argument, so only the others
      // are passed on as arguments of the method.
      const path = method && run.force(first)
      return method && isText(path) ? callText(run, folders, path, method, given.slice(1)) : defaultOf(run, name, given)
    }
  }
}

/** Calls `map` or `filter`; undefined for all other functions. */
export function callWithFunction(
  run: Interpreter,
  name: string,
  [fn, ...others]: readonly Given[],
  call: Call,
): Value | undefined {
  if (!fn || !(name === 'map' || name === 'filter')) return undefined
  const [first = [], ...more] = others.map(({ value }) => iterated(run, value) ?? [])
  // `filter(None, items)` has no function to call, so each item is its own result.
  const isAll = run.force(fn.value) === null
  const results = first.map((item, index) => {
    const values = [item, ...more.map((list) => list[index] ?? null)]
    const given = values.map((value) => ({ value, code: call.code }))
    // Results are forced at once, one item after the other, so what the function does happens in
    // the order of the list, even if nothing reads the result.
    return run.force(isAll ? item : run.invoke(fn.value, given, call))
  })
  // `filter` drops an item only if its result is certainly false. An undecided condition keeps the
  // item.
  return new List(name === 'map' ? results : first.filter((_, index) => truth(results[index]!) !== false))
}

/** Returns a folder and all folders in it, each with the names of its folders and files. */
function foldersIn(folders: Folders, folder: string): List[] {
  const names = folders.names(folder)
  // Names don't tell folders from files, so a name counts as a folder if something is below it.
  const isFolder = (name: string) => folders.below(posix.join(folder, name)).length > 0
  const inner = names.filter(isFolder)
  const files = names.filter((name) => !isFolder(name))
  // A folder comes before the folders in it, as with `os.walk` by default.
  return [
    pair(folder, new List(inner), new List(files)),
    ...inner.flatMap((name) => foldersIn(folders, posix.join(folder, name))),
  ]
}

/**
 * `orders.py` gives `orders`, and a name without a dot is taken for a package. Names with a
 * leading underscore, such as `__init__.py`, and files of other kinds are dropped.
 */
const modulesIn = (names: readonly string[]): string[] =>
  names.flatMap((name) =>
    name.startsWith('_') ? [] : name.includes('.') ? (/^(\w+)\.py$/.exec(name)?.[1] ?? []) : name,
  )

function matching(run: Interpreter, folders: Folders, pattern: Value): Value | undefined {
  const text = run.force(pattern)
  return typeof text === 'string' ? new List([...filesLike(folders, posix.normalize(text))]) : undefined
}

// `os.environ.get('API_PREFIX', '/api')`, `config('API_PREFIX', default='/api')`, `Field('/api', env='API_PREFIX')`
const SETTING =
  /(?:^|\.)(?:getenv|environ\.get|env|config|[cC]onfig\.get|Field|Env\.\w+|environ\.setdefault)$|^traitlets\.[A-Z]\w*$/
/**
 * These take the default as their first argument, the others take the name of the setting first
 * and the default second.
 */
const STARTS_WITH_DEFAULT = /Field$|^traitlets\./

/** Returns the default value of a setting. */
function defaultOf(run: Interpreter, name: string, given: readonly Given[]): Value | undefined {
  if (!SETTING.test(name)) return undefined
  const found = valueGiven(run, given, 'default default_value', STARTS_WITH_DEFAULT.test(name) ? 0 : 1)
  // The value is marked as a default because an installation may set another. A default of `None`
  // says nothing about the value and is treated like a missing one.
  if (found !== undefined && found !== null) return asDefault(found)
  const key = valueGiven(run, given, 'name', 0)
  // Without a default, the unknown value at least carries the name of the setting:
  // `os.getenv('API_PREFIX')` becomes a thing named `API_PREFIX`.
  return new Thing(typeof key === 'string' ? key : '')
}

const namedValues = (given: readonly Given[]) =>
  given.flatMap(({ name, value }) => (name === undefined ? [] : [[name, value] as const]))

/** `'/%s/orders' % prefix`, `'%(prefix)s/orders' % values` */
function formatted(run: Interpreter, format: Value, given: Value): Value | undefined {
  const text = run.force(format)
  if (typeof text !== 'string') return textFrom(run, text)
  const values = run.force(given)
  let next = 0
  // Because of the group, the pieces alternate between literal text and placeholder.
  // `'/%s/orders'` gives `'/'`, undefined and `'/orders'`, while `'%(prefix)s/orders'` has
  // `'prefix'` at the odd index.
  const pieces = text.split(/%(?:\((\w+)\))?[-\d.]*[sdr]/)
  return run.join(
    pieces.map((piece, index): Value => {
      if (index % 2 === 0) return piece
      if (piece) return run.member(values, piece)
      // Items of a tuple are used in order, and a missing one is unknown. A single value fills
      // every placeholder without a name.
      return values instanceof List ? (values.items[next++] ?? new Thing()) : values
    }),
  )
}

function format(run: Interpreter, text: string, given: readonly Given[]): Value {
  let next = 0
  // The lookahead leaves doubled braces in the literal pieces, which matters for path parameters:
  // `'/{}/{{id}}'.format('orders')` splits into `'/'`, an unnamed placeholder and `'/{{id}}'`, and
  // becomes `'/orders/{id}'`.
  const pieces = text.split(/\{([\w.]*)(?:![rsa])?(?::[^{}]*)?\}(?!\})/)
  return run.join(
    pieces.map((piece, index): Value => {
      if (index % 2 === 0) return piece.replace(/\{\{|\}\}/g, ([brace = '']) => brace)
      const [name = '', ...members] = piece.split('.')
      // `{0}` is looked up by position, `{name}` only by keyword, hence -1, and `{}` takes the
      // next position. The space can't be the name of an argument, so an unnamed placeholder never
      // matches a keyword.
      const found = argumentOf(given, name || ' ', /^\d+$/.test(name) ? Number(name) : name ? -1 : next++)
      return members.reduce((value: Value, member) => run.member(value, member), found?.value ?? new Thing(name))
    }),
  )
}

const SPACE = ' \t\n\r\f\v'

/**
 * Gives plain texts only. A `Text`, which may hold unknown parts or a default, counts as not
 * known.
 */
const known = (run: Interpreter, value: Value | undefined): string | undefined => {
  const found = value === undefined ? undefined : run.force(value)
  return typeof found === 'string' ? found : undefined
}

/** Calls a method of a text. */
export function callText(
  run: Interpreter,
  folders: Folders,
  text: string | Text,
  name: string,
  given: readonly Given[],
): Value | undefined {
  const [first, second] = given.map(({ value }) => value)
  const other = known(run, first)
  switch (name) {
    case 'strip':
    case 'lstrip':
    case 'rstrip': {
      const { parts } = typeof text === 'string' ? new Text([text]) : text
      // Only the outer ends may be trimmed: the start of the first part and the end of the last. A
      // text of `'/'`, an unknown prefix and `'/'` loses both slashes but keeps the prefix. With a
      // single part, both steps apply to it.
      const stripped = parts.map((part, index) => {
        if (typeof part !== 'string') return part
        const left = index === 0 && name !== 'rstrip' ? trimmed(part, other ?? SPACE, 'start') : part
        return index === parts.length - 1 && name !== 'lstrip' ? trimmed(left, other ?? SPACE, 'end') : left
      })
      // The default of a setting stays a text on which conditions can't rely.
      return typeof text === 'string' ? run.join(stripped) : new Text(stripped)
    }
    case '[:]': {
      const [from, to] = given.map(({ value }) => run.force(value))
      // Negative bounds count from the end, as in Python: `'/orders/'[:-1]` is `'/orders'`. A
      // missing bound isn't a number and means the start or the end.
      if (typeof text === 'string')
        return text.slice(typeof from === 'number' ? from : 0, typeof to === 'number' ? to : undefined)
      return text
    }
    case 'join': {
      const list = first === undefined ? undefined : run.force(first)
      return list instanceof List ? run.join(list.items, text) : new Thing()
    }
    default:
  }
  if (typeof text !== 'string') {
    // An installation may replace the default, so a test of its start or end stays undecided.
    if (name === 'startswith' || name === 'endswith') return new Thing()
    // The default of a setting: `__name__.split('.')[-1]`
    const whole = run.textOf(text)
    const result = typeof whole === 'string' ? callText(run, folders, whole, name, given) : undefined
    // What is computed from a default is itself only a default, including each item of a list. If
    // the whole text isn't known, the text is kept unchanged.
    return result instanceof List ? new List(result.items.map(asDefault)) : asDefault(result ?? text)
  }
  switch (name) {
    case 'format':
      return format(run, text, given)
    case 'format_map':
      return text
    case 'lower':
    case 'casefold':
      return text.toLowerCase()
    case 'upper':
      return text.toUpperCase()
    case 'title':
    case 'capitalize':
      return text.charAt(0).toUpperCase() + text.slice(1)
    case 'replace':
      // Joining through the interpreter allows an unknown replacement. An empty search text is
      // excluded, as splitting by it would separate all characters.
      return other ? run.join(text.split(other), second) : text
    case 'removeprefix':
      return other && text.startsWith(other) ? text.slice(other.length) : text
    case 'removesuffix':
      // The check for an empty suffix is needed: `slice(0, -0)` would return an empty text.
      return other && text.endsWith(other) ? text.slice(0, -other.length) : text
    case 'startswith':
    case 'endswith': {
      // Python also accepts a tuple of choices here. Choices that aren't plain texts are skipped
      // and can't make the result true.
      const all = itemsIn(run.force(first ?? null)).map((each) => known(run, each))
      return all.some(
        (each) => each !== undefined && (name === 'endswith' ? text.endsWith(each) : text.startsWith(each)),
      )
    }
    case 'split':
    case 'rsplit':
      return new List(text.split(other ?? /\s+/))
    case 'rpartition':
    case 'partition': {
      const at = name === 'partition' ? text.indexOf(other ?? '') : text.lastIndexOf(other ?? '')
      // The separator is kept in the middle: for `'a.b.c'` and `'.'`, `partition` gives `'a'`,
      // `'.'`, `'b.c'` and `rpartition` gives `'a.b'`, `'.'`, `'c'`.
      return at === -1 ? pair(text, '', '') : pair(text.slice(0, at), other!, text.slice(at + other!.length))
    }
    // `Path(__file__).parent.glob('*.py')`
    case 'glob':
    case 'rglob':
      return matching(run, folders, [text, ...(name === 'rglob' ? ['**'] : []), other ?? ''].join('/'))
    case 'iterdir':
      // Unlike `os.listdir`, this gives paths that include the folder.
      return new List(folders.names(text).map((each) => `${text}/${each}`))
    case 'resolve':
    case 'absolute':
    case 'as_posix':
    case 'encode':
      return text
    default:
      return new Thing()
  }
}

/** Returns a member of a path. */
export function textMember(text: string, name: string): Value | undefined {
  // For `'app/urls.py'`, the parent is `'app'`, the name `'urls.py'`, the stem `'urls'` and the
  // suffix `'.py'`.
  switch (name) {
    case 'parent':
      return posix.dirname(text)
    case 'name':
      return posix.basename(text)
    case 'stem':
      return posix.parse(text).name
    case 'suffix':
      return posix.extname(text)
    default:
      return undefined
  }
}

/** Calls a method of a list; undefined if lists have no such method. */
export function callList(run: Interpreter, list: List, name: string, given: readonly Given[]): Value | undefined {
  const [first = null, second = null] = given.map(({ value }) => value)
  switch (name) {
    case 'append':
    case 'add':
    case 'appendleft':
      list.add([first])
      return null
    case 'insert':
      // The first argument of `insert` is the position, so the item is the second.
      list.add([second])
      return null
    case 'extend':
    case 'update': {
      // Adds the items one by one, whereas `append` adds a list as a single item.
      list.add(itemsIn(run.force(first)))
      return null
    }
    case 'copy':
      return new List([...list.items])
    case '[:]': {
      const [from, to] = [run.force(first), run.force(second)]
      return new List(list.items.slice(typeof from === 'number' ? from : 0, typeof to === 'number' ? to : undefined))
    }
    case 'pop':
      return list.items.at(-1)
    default:
      return undefined
  }
}

/** Calls a method of a dictionary; undefined if dictionaries have no such method. */
export function callDictionary(run: Interpreter, on: Thing, name: string, given: readonly Given[]): Value | undefined {
  const [first = null, second] = given.map(({ value }) => value)
  switch (name) {
    case 'items':
      // Without entries, the dictionary may just be unknown, so the result is undefined rather
      // than an empty list.
      return on.fields.size > 0 ? new List(entriesOf(on).map(([key, value]) => pair(key, value))) : undefined
    case 'values':
      return on.fields.size > 0 ? new List([...on.fields.values()]) : undefined
    case 'keys':
      return on.fields.size > 0 ? new List(keysOf(on)) : undefined
    case 'get':
    case 'pop':
    case 'setdefault': {
      const key = run.force(first)
      if (typeof key !== 'string') return undefined
      const found = on.fields.get(key)
      if (found === undefined && name === 'setdefault' && second !== undefined) on.fields.set(key, second)
      // A missing key gives the default, or `None` if the dictionary has other entries. With
      // neither entries nor default, the answer is unknown, hence undefined.
      return found ?? (on.fields.size > 0 || second !== undefined ? (second ?? null) : undefined)
    }
    case 'copy':
      return on.fields.size > 0 ? recordOf(on.fields) : undefined
    case 'update': {
      const more = run.force(first)
      if (more instanceof Thing) for (const [key, value] of more.fields) on.fields.set(key, value)
      // Keywords are written last and replace equal keys: `update({'prefix': '/a'}, prefix='/b')`
      // leaves `'/b'`.
      for (const [key, value] of namedValues(given)) on.fields.set(key, value)
      return null
    }
    default:
      return undefined
  }
}
