import type { KnownEffect } from '../effect-kinds.ts'

/** The role of a file in its repository. A profile may add names of its own. */
export type Layer =
  'test' | 'schema' | 'migration' | 'entry' | 'data' | 'service' | 'ui' | 'config' | 'docs' | 'other' | (string & {})

/** What a line of code does to the world outside it. A profile may add names of its own. */
export type EffectKind = KnownEffect | (string & {})

/** The languages whose code is read. */
export type LanguageId = 'typescript' | 'python' | 'go'

/**
 * What the analysis should know of one repository. A saved profile, the repository's `.quillmap.json` and a
 * `quillmap` block in its agents' rules all have this shape.
 */
export interface Profile {
  /** The first rule whose `match`, a regular expression, fits a file's path gives the file its layer. */
  layers?: { layer: Layer; match: string }[]
  sinks?: SinkRule[]
  /** Each takes the place of every built-in concern with its id. */
  concerns?: Concern[]
  /** The shell command that has the person's agent work on the waiting comments. */
  agentCommand?: string
  /** For code that reaches its services through one container object. */
  services?: {
    /** The file whose members name each service and its type. */
    registry: string
    /** Regular expression of a call: group 1 is the service, group 2 the method. Absent: `services.name.method(`. */
    call?: string
  }
}

/** A side effect that only this repository's code has. */
export interface SinkRule {
  /** Absent: "write". */
  kind?: EffectKind
  /** Regular expression, tried on each line of code. */
  match: string
  flags?: string
  /** The effect's target, with `$1` for group 1 and so on. Absent: "custom:$1". */
  target?: string
  /** Like `target`, or "auto" for the SQL verb that the called method's name suggests. Absent: "CALL". */
  verb?: string
}

/** One thing that code can do in several ways, of which a repository usually settles on one. */
export interface Concern {
  id: string
  label: string
  variants: ConcernVariant[]
  /** Absent: code of every language. */
  language?: LanguageId
}

export interface ConcernVariant {
  id: string
  label: string
  /** The words by which a written rule names this way. */
  kw: string[]
  /** Finds one use in a line. Git searches with it too, so it keeps to what both kinds of expression share. */
  ere: string
}

/** A profile made from what the repository's code shows. */
export interface SuggestedProfile {
  profile: Profile
  /** A sentence for each thing found. */
  reasons: string[]
}
