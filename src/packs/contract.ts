// Types for the support of languages and frameworks: a reader for each language, a pack for each framework. Paths are
// relative to the repository, with "/" and without a leading "./". Lines count from 1.
import type { KnownEffect } from '../../common/effect-kinds.ts'
import type { StackKind } from '../../common/records/atlas.ts'
import type { LanguageId } from '../../common/records/profile.ts'
import type { ApiWriter, AppWriter, DataWriter, JobsWriter } from './example-contract.ts'

/** Readers use the object as a cache key, so changed files need a new set. */
export type FileList = ReadonlySet<string>

export type Declared = { name: string; line: number }
/** A function in a file of the repository; `fn` is its name there. */
export type FunctionRef = { file: string; fn: string }

/** An export with another name than its declaration, or from another module. */
export type Given = {
  /** "default" for a default export, "*" for all exports of the other module. */
  name: string
  /** The declared name; "*" for the module itself. */
  own: string
  /** Specifier of the other module. */
  from?: string
}

/** A type whose values a framework gets from a function: `CurrentUser` from `get_user`. */
export type Provided = { type: string; fn: string }

/** The type of a variable, or the base of a class: `orders` is an `OrderService`, which extends `BaseService`. */
export type TypedName = readonly [name: string, type: string, line: number]

/** "script" is that of JavaScript, which Go shares. */
export type Syntax = 'script' | 'python'

export type LanguageReader = {
  id: LanguageId
  name: string
  /** The syntax of comments and strings. */
  syntax: Syntax
  /**
   * How callers pass arguments besides by position: "objects" with named fields, or by the parameters' "names".
   */
  passing: 'objects' | 'names' | 'positions'
  /** Whether the files of a folder share their names, without importing each other. */
  sharesFolder?: true
  /** The files of the language, as a pattern and as pathspecs for git. */
  files: RegExp
  globs: readonly string[]
  comment: RegExp
  /** A Go method is named `Type.Method`. */
  functions(text: string): Declared[]
  /** Includes less common forms, for languages that have many. */
  allFunctions?(text: string): Declared[]
  declarations(text: string): Declared[]
  /** Returns the names that other files can use. Only for languages in which that isn't every name. */
  shared?(text: string, functions: readonly Declared[]): string[]
  /** Returns all module specifiers; `valueImports` leaves out imports of types. */
  imports(text: string): string[]
  valueImports(text: string): string[]
  /** Returns individually imported names, by local name. */
  namedImports(path: string, text: string, files: FileList): Map<string, FunctionRef>
  /** Returns the files of modules that are imported as a whole, by local name. */
  moduleImports(path: string, text: string, files: FileList): Map<string, string>
  importedFrom(path: string, text: string, name: string, files: FileList): string | undefined
  /** If `root` is given, the reader reads files from there from now on. */
  resolve(path: string, specifier: string, files: FileList, root?: string): string | undefined
  /** For aliases that a package doesn't define itself. Called if `resolve` finds nothing. */
  resolveInherited?(path: string, specifier: string, files: FileList): string | undefined
  /** Returns exports that aren't declared under the same name in the module. */
  given?(text: string): Given[]
  provided?(text: string): Provided[]
  types?(text: string): TypedName[]
  /** Returns the declared types without any code, such as interfaces. */
  pureTypes?(text: string): string[]
  /** Whether code creates a value of a type or embeds it. Only set if `pureTypes` includes types with methods. */
  creates?(text: string, type: string): boolean
  /**
   * `body` is a piece of the text. Returns the functions of other files that it uses, including the removed names in
   * `gone`, by file.
   */
  callsIn?(
    path: string,
    text: string,
    body: string,
    files: FileList,
    gone?: ReadonlyMap<string, ReadonlySet<string>>,
  ): FunctionRef[]
  /** Functions of the language. A file's own functions with these names are methods, only called on an object. */
  builtIn?: ReadonlySet<string>
  /** Returns functions of the same file. For languages that distinguish methods with the same name. */
  callsWithin?(path: string, text: string, body: string, files: FileList): string[]
  /**
   * Returns the files that a whole file uses, instead of `imports` and `resolve`. `gone` has removed names by file,
   * which still lead there.
   */
  links?(path: string, text: string, files: FileList, gone?: ReadonlyMap<string, ReadonlySet<string>>): string[]
  /** Returns the function for a handler's name, such as `api.Show`. `line` is the one that contains the name. */
  definitionOf?(path: string, text: string, handler: string, files: FileList, line?: number): FunctionRef | undefined
  /** Returns the same object as long as the reader knows the same about all files. */
  index?(files: FileList): object
  /**
   * Returns the words whose meaning may differ between two results of `index`; undefined if this may affect a text
   * without any of them.
   */
  changedWords?(before: object, now: object): readonly string[] | undefined
  /**
   * Called before an analysis reads any file. A thread reads one repository at a time. `read` returns what
   * a reading finds in a file, and isn't kept after the analysis.
   */
  prepare?(root: string, read?: <T>(path: string, reading: (text: string, path: string) => T) => T): void
  manifests?: { files: RegExp; dependencies(text: string): string[] }
  example: AppWriter
}

export type Layer = 'test' | 'schema' | 'migration' | 'entry' | 'data' | 'service' | 'ui' | 'config'

/** For files whose path determines the layer, whatever they contain. */
export type LayerRule = { layer: Layer; match: RegExp }

export type StackMarker = readonly [path: RegExp, name: string, kind: StackKind]

/**
 * `registers` matches declarations in a file, and `handles` functions that helpers may have, too. `imports` and `uses`,
 * or both if a library also provides types, only confirm the layer that a name suggests.
 */
export type RoleRule = { layer: Layer; registers?: RegExp; handles?: RegExp; imports?: RegExp; uses?: RegExp }

/** Some lines of a file. `end` is exclusive. */
export interface Part {
  file: string
  start: number
  end: number
}

export type EntryDefinition = {
  api: 'http' | 'graphql' | 'rpc' | 'action' | 'job'
  /** The HTTP method, which may be written like `field`, "ALL", "WS", or the kind of operation ("Query", "Job", …). */
  root: string
  /** The path, or the operation's name. Names from other files are written between bars: `/v1/|routes.orders|`. */
  field: string
  line: number
  /** The line after the declaring statement, if that contains the handler. */
  end?: number
  /** Name of a handler that is declared elsewhere. */
  handler?: string
  /** Specifier of the handler's module, if the file doesn't import it. */
  module?: string
  /** The line of the definition, if it isn't `line`. */
  defLine?: number
  wholeFile?: true
  /**
   * The router, or the function that gets it as an argument. A file may have several, each mounted elsewhere. With an "@"
   * at the start, it is the same router in all files.
   */
  on?: string
  /** Set if the route doesn't exist unless the router `on` is mounted. */
  isOnlyMounted?: true
}

/**
 * A prefix for routes. With `name`, it applies to the routes of that router, which is mounted on the router `on`. Without,
 * it belongs to the router `on` itself.
 */
export type MountPrefix = {
  /** May contain names between bars, like `EntryDefinition.field`. */
  prefix: string
  name?: string
  /** The router's name in the module `name`. */
  member?: string
  /** As in `EntryDefinition`. */
  on?: string
  /** Set if the prefix applies to the whole program that this file starts. */
  everywhere?: true
  /** Set if the program lists its routes here, so that files next to this one have none of the router `on`. */
  isList?: true
}

/** `ere` is an extended regular expression for git: use `[[:space:]]`, and neither `\s` nor `\b`. */
export type MountRule = { ere: string; find(text: string, path?: string): MountPrefix[] }

export type OpRule = {
  kind: KnownEffect
  /** Some rules aren't regular expressions. They only find what the pattern in `source` also matches. */
  re: Pick<RegExp, 'exec' | 'source'>
  /** `table:orders`, `http:api.example.com`, `env:PORT`, … */
  target(match: RegExpExecArray): string
  verb(match: RegExpExecArray): string
  /** Set if the match certainly names a table. */
  sql?: true
  /**
   * Set if the receiver could be anything. Only known tables count then; with a string, only those with this `source`.
   */
  weak?: true | string
  /** Only files with such a text count. In others, the line means something else. */
  texts?: RegExp
  /** For a rule that depends on the repository: changes whenever the rule may find something else. */
  goesBy?(): string
}

export type SchemaTable = {
  name: string
  source: string
  line: number
  fields?: string[]
  /** Classes and models that represent the table in code. */
  aliases?: string[]
}

/** With `to`, the table was renamed. */
export type RemovedTable = { name: string; line: number; to?: string }

export type SchemaReader = {
  files(path: string): boolean
  tables(text: string, path: string): SchemaTable[]
  /** For migrations. */
  removed?(text: string, path: string): RemovedTable[]
}

/**
 * Patterns for variables that get a loaded or a new row (groups `name` and `model`), and for saving and removing it.
 */
export type InstanceRule = {
  loads: readonly RegExp[]
  makes?: readonly RegExp[]
  saves(name: string): RegExp
  removes?(name: string): RegExp
  /** Set if rows have methods for saving themselves. If a row's origin is unknown, its name indicates the model. */
  byThemselves?: true
  /** A file or function without a match doesn't save any rows. */
  sign: RegExp
}

export type ConcernVariant = {
  id: string
  label: string
  /** Words for the variant in written rules. */
  kw: readonly string[]
  /** An extended regular expression for a line that uses it. */
  ere: string
  /** Only files with such a text count. In others, the line means something else. */
  texts?: RegExp
  /** A package that the repository must depend on, because other libraries have the same methods. */
  library?: string
  /** Paths of the files in which it competes with the other variants. Elsewhere, only written rules can object to it. */
  competesIn?: RegExp
  /** The path of a module that provides it. If the repository has one, its code may use it without an import. */
  module?: RegExp
  /** Set if it is no alternative to the others: the overview counts it, but nothing is unusual because of it. */
  isOnlyCounted?: true
  /** Set for a makeshift, such as printing instead of logging. Using anything else is never unusual. */
  isMakeshift?: true
}
export type Concern = { id: string; label: string; variants: readonly ConcernVariant[] }

/** Outputs are relative to the configuration's folder, and may be folders. */
export type CodegenRule = { configs: RegExp; outputs(text: string): string[] }

export type Library = readonly [name: string, kind: StackKind]

export type Pack = {
  /** Path in this folder. The first part is the language. */
  id: `${LanguageReader['id'] | 'shared'}/${string}`
  name: string
  layers?: readonly LayerRule[]
  markers?: readonly StackMarker[]
  libraries?: Readonly<Record<string, Library>>
  roles?: readonly RoleRule[]
  entries?(text: string, path: string): EntryDefinition[]
  /** An extended regular expression that finds the files with entry points. */
  entriesEre?: string
  mounts?: MountRule
  ops?: readonly OpRule[]
  schema?: SchemaReader
  instances?: InstanceRule
  concerns?: readonly Concern[]
  generated?: CodegenRule
  example?: { api?: readonly ApiWriter[]; data?: readonly DataWriter[]; jobs?: readonly JobsWriter[] }
}

export function lineAt(text: string, index: number): number {
  let line = 1
  for (let at = text.indexOf('\n'); at !== -1 && at < index; at = text.indexOf('\n', at + 1)) line++
  return line
}

/** Escapes a name for use in a regular expression. */
export const quoted = (name: string): string => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
