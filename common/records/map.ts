import type { DiffFile } from './diff.ts'
import type { EntryPoint, Impact } from './findings.ts'
import type { EffectKind, Layer } from './profile.ts'

export type MapNode = FileNode | EntryNode | SinkNode

interface NodeBase {
  /** "file:" and the path, "op:" and the entry point's key, "sink:" and the target, or "sink:group:" and a service. */
  id: string
  label: string
  /** The second line of the box. */
  sub: string
  /** The index of its column in `COLUMNS`. */
  col: number
}

/** A changed file, or an unchanged one related to the change (`status` "context"). */
export interface FileNode extends NodeBase {
  type: 'file'
  layer: Layer
  file: string
  status: DiffFile['status'] | 'context'
  /** The numbers of added and removed lines; only on changed files. */
  added?: number
  removed?: number
  /** The file's functions; only on changed files and unchanged services. */
  fnNames?: string[]
  /** Each function with the functions of the same file that it calls; only on changed text files. */
  localCalls?: Record<string, string[]>
  /** Only on changed UI files and on unchanged screens that call an entry point. */
  ui?: UiKind
  /**
   * Ids of the pattern findings in this file, repeated for each place. Findings that follow the habits are left out.
   */
  flags?: string[]
  /** Only on unchanged files that are on the map because they import a changed one. */
  impact?: Impact
}

export type UiKind = 'hook' | 'page' | 'component'

export interface EntryNode extends NodeBase {
  type: 'entry'
  layer: 'entry'
  api?: EntryPoint['api']
  root: string
  file: string
  line: number
  status: EntryPoint['change']
  /** The functions that its body calls. Also empty if the body wasn't found. */
  calls: FunctionRef[]
}

export interface FunctionRef {
  file: string
  fn: string
  /** The name in the service registry, if the function is called through it. */
  service?: string
}

/** Something outside the code that an effect reaches. */
export interface SinkNode extends NodeBase {
  type: 'sink'
  layer: 'sink'
  sinkKind: 'table' | 'http' | 'file' | 'event' | 'cache' | 'custom' | (string & {})
  status: 'context'
  /** Only on a box that represents all tables of a service: their names. */
  tables?: string[]
  /** "new": the change creates the table; "unknown": the repository's schema doesn't contain it. */
  tableState?: 'new' | 'unknown'
}

/** A connection between two different boxes. */
export interface MapEdge {
  /** Node ids. */
  from: string
  to: string
  /** The kind of the effect if `to` is a sink. */
  kind: 'call' | EffectKind
  /**
   * To a sink: the effect's verb, prefixed with "−" (U+2212) if the change removes the effect. At an entry point: its
   * operation, such as "mutation" or "get". Absent between files.
   */
  label?: string
  /** The called methods of a service, or the functions that have the effect. */
  fns: string[]
  /**
   * The function calls behind the connection. Empty means none. Absent means unknown: all functions of the target count
   * as called.
   */
  calls?: CallPair[]
  /** Leads from an unchanged service to the effects of its called methods. */
  indirect?: true
  /** Line numbers at which the calling file names the entry point, in ascending order. Absent on changed UI files. */
  at?: number[]
}

/** A function of one file that calls a function of another. */
export interface CallPair {
  /** Null for code outside functions. */
  from: string | null
  to: string
}
