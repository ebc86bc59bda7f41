// What the analysis knows of languages and frameworks, as records: a reader for each language, a pack for each framework.
// Paths are relative to the repository, with "/" and without a leading "./". Lines count from 1.
import type { KnownEffect } from '../../common/effect-kinds.ts'
import type { StackKind } from '../../common/records/atlas.ts'
import type { ApiWriter, AppWriter, DataWriter, JobsWriter } from './example-contract.ts'

/** The paths of the working tree. A new set means new files: readers keep what they found by the set itself. */
export type FileList = ReadonlySet<string>

export type Declared = { name: string; line: number }
/** A function in a file of the repository; `fn` is its name there. */
export type FunctionRef = { file: string; fn: string }

/** What others get from a module under another name than it has there, or from another module. */
export type Given = {
  /** "default" where they name it as they like; "*" for all that the other module gives. */
  name: string
  /** The name where it is declared; "*" is the module itself. */
  own: string
  /** The other module. */
  from?: string
}

/** A type whose values a framework gets by calling a function: `CurrentUser` from `get_user`. */
export type Provided = { type: string; fn: string }

/** What a name holds or is made of: `orders` an `OrderService`, and `OrderService` a `BaseService`. */
export type TypedName = readonly [name: string, type: string, line: number]

export type LanguageReader = {
  id: 'typescript' | 'python' | 'go'
  name: string
  /** The paths this reader claims, and the same as pathspecs for git. */
  files: RegExp
  globs: readonly string[]
  comment: RegExp
  /** Functions and methods, by the line that starts each; a Go method is called `Type.Method`. */
  functions(text: string): Declared[]
  /** The same with those in further forms, for languages that have many. */
  allFunctions?(text: string): Declared[]
  declarations(text: string): Declared[]
  /** Which of all these others can use, for languages where that isn't every one. */
  shared?(text: string, functions: readonly Declared[]): string[]
  /** Every module specifier of the text; `valueImports` leaves out those that bring types alone. */
  imports(text: string): string[]
  valueImports(text: string): string[]
  /** Names imported one by one, by their local name. */
  namedImports(path: string, text: string, files: FileList): Map<string, FunctionRef>
  /** Whole modules under a local name, and their files. */
  moduleImports(path: string, text: string, files: FileList): Map<string, string>
  /** The file that a name seen in the text comes from. */
  importedFrom(path: string, text: string, name: string, files: FileList): string | undefined
  /** The file that a specifier names. A root, when given, is where the reader reads files from now on. */
  resolve(path: string, specifier: string, files: FileList, root?: string): string | undefined
  /** The same by aliases that a package has from elsewhere; asked where `resolve` finds nothing. */
  resolveInherited?(path: string, specifier: string, files: FileList): string | undefined
  /** What a module gives to others beside the names that it declares. */
  given?(text: string): Given[]
  provided?(text: string): Provided[]
  /** What the text says of the names in it, by line. */
  types?(text: string): TypedName[]
  /** What a piece of the text reaches in other files, also by the names that were declared there once (`gone`, by file). */
  callsIn?(
    path: string,
    text: string,
    body: string,
    files: FileList,
    gone?: ReadonlyMap<string, ReadonlySet<string>>,
  ): FunctionRef[]
  /** Functions of the language itself: those of a file that are called alike are methods, and need their object. */
  builtIn?: ReadonlySet<string>
  /** The functions of its own file that a piece of the text calls; for languages that tell methods of one name apart. */
  callsWithin?(path: string, text: string, body: string, files: FileList): string[]
  /**
   * The files that a whole file reaches; takes the place of `imports` and `resolve`. `gone` has the names that a file
   * declared at the change's base and no longer declares: they still lead there.
   */
  links?(path: string, text: string, files: FileList, gone?: ReadonlyMap<string, ReadonlySet<string>>): string[]
  /** The function that a handler's name, such as `api.Show`, stands for. */
  definitionOf?(path: string, text: string, handler: string, files: FileList): FunctionRef | undefined
  /** What the reader knows of all files, where it needs that: the same object for as long as that is the same. */
  index?(files: FileList): object
  /** Comes before an analysis reads any file: one thread reads one repository at a time. */
  prepare?(root: string): void
  manifests?: { files: RegExp; dependencies(text: string): string[] }
  example: AppWriter
}

export type Layer = 'test' | 'schema' | 'migration' | 'entry' | 'data' | 'service' | 'ui' | 'config'

/** A weak rule that comes first for a path counts as absent. */
export type LayerRule = { layer: Layer; match: RegExp; weak?: true }

export type StackMarker = readonly [path: RegExp, name: string, kind: StackKind]

/** What gives a file its layer: something it declares, or a library it imports. */
export type RoleRule = { layer: Layer; registers?: RegExp; imports?: RegExp }

/** A route that a class answers, below the path that it is given; the parts of its file that decide it, by their lines. */
export interface ViewRoute {
  root: string
  path: string
  parts: readonly (readonly [start: number, end: number])[]
}

export type EntryDefinition = {
  api: 'http' | 'graphql' | 'rpc' | 'action' | 'job'
  /** The method, "ALL", "WS", or the kind of operation ("Query", "Action", "Job", …). */
  root: string
  /** The path, or the operation's name. What only other files explain stands in a path as a name: `/v1/|routes.orders|`. */
  field: string
  line: number
  /** The line after the declaring statement, where its handler stands inline. */
  end?: number
  /** The text that names a handler declared elsewhere. */
  handler?: string
  /** The line of the definition, when it isn't `line`. */
  defLine?: number
  /** The whole file is the handler's body. */
  wholeFile?: true
  /** The router, or the function given one, that declares it: a file may hold several, each mounted elsewhere. */
  on?: string
  /** Its path begins with this version, if with any, where the whole program has such paths. */
  version?: string
  /** The handler is a class that may answer several routes: one on a router, a view, or one told by its methods. */
  view?: 'on router' | 'itself' | readonly (readonly [method: string, name: string])[]
  /** Of such a class, what answers this route. */
  parts?: ViewRoute['parts']
}

/**
 * With a module or a name, the routes found there lie under the prefix. With neither, it is the prefix of `on` itself, which
 * the routes of this file have already, or the line is wiring alone.
 */
export type MountPrefix = {
  /** With names as in the path of an EntryDefinition. */
  prefix: string
  name?: string
  module?: string
  /** The router within the module, where that isn't clear. */
  member?: string
  /** A folder beside this file, instead of a module: each file below lies under the path of its own folder there. */
  folder?: string
  /** What of this file it is mounted on, as in an EntryDefinition. */
  on?: string
  /** The prefix holds for every route of the program that this file starts, but for some paths. */
  everywhere?: {
    except?: readonly string[]
    /** What stands before the version in a path that has one. */
    version?: string
    defaultVersion?: string
  }
}

/** `ere` goes to git's extended search as it is: `[[:space:]]`, no `\s` and no `\b`. */
export type MountRule = { ere: string; find(text: string): MountPrefix[] }

export type OpRule = {
  kind: KnownEffect
  /** Tried on one line. Some follow the repository that is read, so nothing but `exec` is asked of them. */
  re: { exec(text: string): RegExpExecArray | null }
  /** `table:orders`, `http:api.example.com`, `env:PORT`, … */
  target(match: RegExpExecArray): string
  verb(match: RegExpExecArray): string
  /** The match names its table for certain. */
  sql?: true
  /** The receiver could be anything: counts only for a table that is known, with a text only for one of that `source`. */
  weak?: true | string
  /**
   * For a rule that follows the repository: a text that stands for what it follows, and changes when the rule may find
   * something else.
   */
  goesBy?(): string
}

export type SchemaTable = {
  name: string
  source: string
  line: number
  fields?: string[]
  /** Classes and models that stand for the table in code. */
  aliases?: string[]
}

export type SchemaReader = { files(path: string): boolean; tables(text: string, path: string): SchemaTable[] }

/** How a variable comes to hold a loaded or a new row (named groups `name` and `model`), and how it is stored or removed. */
export type InstanceRule = {
  loads: readonly RegExp[]
  makes?: readonly RegExp[]
  saves(name: string): RegExp
  removes?(name: string): RegExp
  /** Rows store themselves. Where the origin of one can't be told, as with a parameter, its name tells the model. */
  byThemselves?: true
  /** A text without it stores no row, and neither does a function. */
  sign: RegExp
}

/** `kw`: the words by which a written rule names the variant; `ere`: one use of it, within a line. */
export type ConcernVariant = { id: string; label: string; kw: readonly string[]; ere: string }
export type Concern = { id: string; label: string; variants: readonly ConcernVariant[] }

/** The outputs are relative to the configuration's folder, and may be folders. */
export type CodegenRule = { configs: RegExp; outputs(text: string): string[] }

export type Library = readonly [name: string, kind: StackKind]

export type Pack = {
  /** The pack's place in this folder; the first part ties it to a language. */
  id: `${LanguageReader['id'] | 'shared'}/${string}`
  name: string
  layers?: readonly LayerRule[]
  markers?: readonly StackMarker[]
  libraries?: Readonly<Record<string, Library>>
  roles?: readonly RoleRule[]
  entries?(text: string, path: string): EntryDefinition[]
  /** Finds, with git's extended search, the files that may declare entry points. */
  entriesEre?: string
  mounts?: MountRule
  /** The methods that the decorators above a handler allow. */
  handlerMethods?(decorators: readonly string[]): string[]
  /** The routes of a class that answers several. */
  viewRoutes?(text: string, name: string, view: NonNullable<EntryDefinition['view']>): ViewRoute[]
  ops?: readonly OpRule[]
  schema?: SchemaReader
  instances?: InstanceRule
  concerns?: readonly Concern[]
  generated?: CodegenRule
  example?: { api?: readonly ApiWriter[]; data?: readonly DataWriter[]; jobs?: readonly JobsWriter[] }
}

/** The line on which a character of the text stands. */
export function lineAt(text: string, index: number): number {
  let line = 1
  for (let at = text.indexOf('\n'); at !== -1 && at < index; at = text.indexOf('\n', at + 1)) line++
  return line
}

/** A name from a repository, to stand for itself in an expression. */
export const quoted = (name: string): string => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
