import type { RuleMatch } from './atlas.ts'
import type { EffectKind, Layer } from './profile.ts'

/** A side effect on an added or removed line. */
export interface EffectOp {
  kind: EffectKind
  /** The kind of target, a colon and a name, such as "table:orderitems" or "http:api.example.com". */
  target: string
  /** Only on tables: the name as written in the schema. */
  label?: string
  /** In capitals, such as "INSERT" or "CALL". */
  verb: string
  file: string
  /** The line number after the change, or before it for removed lines; 0 if unknown. */
  line: number
  /** The function that contains the line; null outside functions and for removed lines. */
  fn: string | null
  change: 'added' | 'removed'
  /** Set if the change only edits it. There is a removed one for the earlier code, and an added one for the new code. */
  isEdited?: true
  /** The trimmed line, cut if it is long. */
  code: string
}

/** A place where requests or jobs enter the code, added or changed by the change. */
export interface EntryPoint {
  /** "Mutation.createOrder" in GraphQL; otherwise `root`, a space and `field`, such as "POST /orders/:id". */
  key: string
  /** Absent for GraphQL. */
  api?: 'http' | 'rpc' | 'action' | 'job'
  /** The HTTP methods ("GET", "GET/POST", "ALL"), or the kind of operation ("Query", "Action", "Job"). */
  root: string
  /** The path for HTTP, otherwise the operation's name. */
  field: string
  file: string
  line: number
  change: 'added' | 'handler changed' | 'resolver changed' | `behaviour changed via ${string}()`
  /** Only on fields of a GraphQL schema: the line that declares it. */
  code?: string
  /** The file that implements it, if that differs from the declaration and was found. */
  implFile?: string
}

/** An unchanged service that the change calls through the service registry. */
export interface ServiceCall {
  /** The name in the registry. */
  service: string
  file: string
  fns: string[]
  /** The changed files that call the service. */
  callers: string[]
  /** The side effects of these methods; empty for services that aren't on the map. */
  ops: ServiceOp[]
}

/** A side effect in a method of an unchanged service that the change calls. */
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

/** How the change affects an unchanged file. */
export interface Impact {
  /**
   * "breaks": it uses something that was removed or needs other arguments; "affected": it uses something edited;
   * "unaffected": it uses nothing that changed.
   */
  kind: 'breaks' | 'affected' | 'unaffected'
  /** The changed file. */
  uses: string
  symbols: ImpactUse[]
}

/** A line of an unchanged file that uses a changed name. */
export interface ImpactUse {
  name: string
  /** "params": the function's parameters no longer fit this call. */
  why: 'changed' | 'removed' | 'params'
  line: number
  code: string
}

/** A comparison of the change with the repository's habits and written rules, for one concern. */
export interface PatternFinding {
  /** Not unique: several new files in one new folder share an id. */
  id: string
  /** The concern's label, or "Dependencies", "Project structure" or "File naming". */
  concern: string
  /** The way that the change chose: a variant's label, a package, a folder or a file name. */
  variant: string
  /**
   * Compared with the base: `first` use of the concern, a `new` variant, a `rare` one, or one that `follows` the
   * habits.
   * Compared with written rules, which take precedence: `violates` a rule, or the user has to `check` its condition.
   */
  verdict: 'first' | 'new' | 'rare' | 'follows' | 'violates' | 'check'
  /** The reason for the verdict, in a sentence. */
  note: string
  /** At most two. Absent on findings about dependencies and structure without a matching rule. */
  rules?: RuleMatch[]
  locations: { file: string; line: number; code: string }[]
  /** The variants in use at the base, with the number of uses and example paths. */
  baseline: { label: string; count: number; examples: string[] }[]
  title: string
}
