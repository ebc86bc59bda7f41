import type { RuleMatch } from './atlas.ts'
import type { EffectKind, Layer } from './profile.ts'

/** A side effect on a line that the change added or removed. */
export interface EffectOp {
  kind: EffectKind
  /** A kind word, a colon and a name, such as "table:orderitems" or "http:api.example.com". */
  target: string
  /** The table's name as its schema spells it; on tables only. */
  label?: string
  /** In capitals, such as "INSERT" or "CALL". */
  verb: string
  file: string
  /** Of the new text when added, of the old when removed; 0 when unknown. */
  line: number
  /** The function around an added line; null outside functions and for removed lines. */
  fn: string | null
  change: 'added' | 'removed'
  /** The line, trimmed and cut. */
  code: string
}

/** A place where requests or work start, which the change adds or alters. */
export interface EntryPoint {
  /** "Mutation.createOrder" in GraphQL; else the root, a blank and the field, such as "POST /orders/:id". */
  key: string
  /** Absent for GraphQL. */
  api?: 'http' | 'rpc' | 'action' | 'job'
  /** The HTTP methods ("GET", "GET/POST", "ALL"), or the sort of operation ("Query", "Action", "Job"). */
  root: string
  /** The path for HTTP, else the operation's name. */
  field: string
  file: string
  line: number
  change: 'added' | 'handler changed' | 'resolver changed' | `behaviour changed via ${string}()`
  /** The line that declares it; on fields of a GraphQL schema only. */
  code?: string
  /** The file that implements it, when that was found apart from its declaration. */
  implFile?: string
}

/** An unchanged service that the change calls through the service registry. */
export interface ServiceCall {
  /** Its name in the registry. */
  service: string
  file: string
  /** The methods called. */
  fns: string[]
  /** The changed files that call it. */
  callers: string[]
  /** What those methods do; empty for services that the map leaves out. */
  ops: ServiceOp[]
}

/** A side effect in a called method of an unchanged service. */
export interface ServiceOp {
  kind: EffectKind
  target: string
  label: string
  verb: string
  fn: string
  file: string
  line: number
  code: string
}

/** An unchanged file that imports a changed one. */
export interface ImpactedFile {
  file: string
  /** The changed file. */
  uses: string
  layer: Layer
  impact: Impact
}

/** What the change means for an unchanged file. */
export interface Impact {
  /** It uses something removed or called differently now; something edited inside; or nothing that changed. */
  kind: 'breaks' | 'affected' | 'unaffected'
  /** The changed file. */
  uses: string
  symbols: ImpactUse[]
}

/** A line of an unchanged file that uses a changed name. */
export interface ImpactUse {
  name: string
  /** What became of the name; "params": it takes other parameters. */
  why: 'changed' | 'removed' | 'params'
  line: number
  code: string
}

/** How one thing the change does compares with the repository's habits and its written rules. */
export interface PatternFinding {
  /** Several new files in one new folder share an id. */
  id: string
  /** The concern's label, or "Dependencies", "Project structure" or "File naming". */
  concern: string
  /** The way the change does it: a variant's label, a package, a folder or a file name. */
  variant: string
  /**
   * By the code at the base: the `first` of its concern, a `new` way, a `rare` one, or one that `follows`.
   * By a written rule, which counts for more: it `violates` the rule, or the reviewer has to `check` its condition.
   */
  verdict: 'first' | 'new' | 'rare' | 'follows' | 'violates' | 'check'
  /** The verdict's reason, in a sentence. */
  note: string
  /** At most two. Absent on findings about dependencies and structure that no rule speaks of. */
  rules?: RuleMatch[]
  locations: { file: string; line: number; code: string }[]
  /** How often the base does it in which way, with example paths. */
  baseline: { label: string; count: number; examples: string[] }[]
  /** Short enough for a list. */
  title: string
}
