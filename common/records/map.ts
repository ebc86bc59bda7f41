import type { DiffFile } from './diff.ts'
import type { EntryPoint, Impact } from './findings.ts'
import type { EffectKind, Layer } from './profile.ts'

/** A box of the map. */
export type MapNode = FileNode | EntryNode | SinkNode

interface NodeBase {
  /** "file:" and the path, "op:" and the entry's key, "sink:" and the target, or "sink:group:" and a service. */
  id: string
  label: string
  /** The second line. */
  sub: string
  /** The position of its column in `COLUMNS`. */
  col: number
}

/** A changed file, or an unchanged one ("context") that has to do with the change. */
export interface FileNode extends NodeBase {
  type: 'file'
  layer: Layer
  file: string
  status: DiffFile['status'] | 'context'
  /** Line counts, on changed files. */
  added?: number
  removed?: number
  /** The file's functions; on changed files and unchanged services. */
  fnNames?: string[]
  /** Each function to the functions of this file that it calls; on changed files that have text. */
  localCalls?: Record<string, string[]>
  /** On changed UI files, and on unchanged screens that call an entry point. */
  ui?: UiKind
  /** Ids of the pattern findings in this file, one for each place, without those that follow the repository. */
  flags?: string[]
  /** On unchanged files that are drawn because they import a changed one. */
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
  /** What its own body calls; empty too when no body was found. */
  calls: FunctionRef[]
}

/** A function of a file. */
export interface FunctionRef {
  file: string
  fn: string
  /** The service's name in the registry, when it is called through that. */
  service?: string
}

/** Something outside the code that an effect reaches. */
export interface SinkNode extends NodeBase {
  type: 'sink'
  layer: 'sink'
  sinkKind: 'table' | 'http' | 'file' | 'event' | 'cache' | 'custom' | (string & {})
  status: 'context'
  /** On a group, which stands for all tables of one service: their names. */
  tables?: string[]
  /** The change creates the table, or the repository's schema doesn't know it. */
  tableState?: 'new' | 'unknown'
}

/** A link of the map, between two different nodes. */
export interface MapEdge {
  /** Node ids. */
  from: string
  to: string
  /** On an edge into a sink, the kind of the effect. */
  kind: 'call' | EffectKind
  /**
   * Into a sink the effect's verb, after a "−" (U+2212) when it was removed; at an entry point its operation,
   * such as "mutation" or "get"; absent between files.
   */
  label?: string
  /** The called methods of a service, or the functions that have the effect. */
  fns: string[]
  /** Which function calls which. Empty: none does. Absent: unknown, so the target is followed whole. */
  calls?: CallPair[]
  /** From an unchanged service to what its called methods do. */
  indirect?: true
  /** Lines of the calling file that name the entry point, ascending; absent from changed UI files. */
  at?: number[]
}

/** A function of one file that calls a function of another. */
export interface CallPair {
  /** Null for code outside functions. */
  from: string | null
  to: string
}
