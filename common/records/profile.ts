import type { KnownEffect } from '../effect-kinds.ts'

/** The role of a file in its repository. Profiles can add their own names. */
export type Layer =
  'test' | 'schema' | 'migration' | 'entry' | 'data' | 'service' | 'ui' | 'config' | 'docs' | 'other' | (string & {})

/** The kind of a side effect. Profiles can add their own names. */
export type EffectKind = KnownEffect | (string & {})

/** The supported programming languages. */
export type LanguageId = 'typescript' | 'python' | 'go'

/**
 * Repository-specific settings of the analysis. Saved profiles, `.quillmap.json` and `quillmap` blocks in agents' rules
 * all use this format.
 */
export interface Profile {
  /** `match` is a regular expression for paths. The first match determines a file's layer. */
  layers?: { layer: Layer; match: string }[]
  sinks?: SinkRule[]
  /** Each one replaces the built-in concerns with the same id. */
  concerns?: Concern[]
  /** The shell command that starts the user's agent with the waiting comments. */
  agentCommand?: string
  /** For repositories that access their services through a single container object. */
  services?: {
    /** The file whose members name the services and their types. */
    registry: string
    /** Regular expression for calls: group 1 is the service, group 2 the method. Default: `services.name.method(`. */
    call?: string
  }
}

/** A repository-specific side effect. */
export interface SinkRule {
  /** Default: "write". */
  kind?: EffectKind
  /** Regular expression, applied to each line of code. */
  match: string
  flags?: string
  /** The effect's target, in which `$1` is group 1 and so on. Default: "custom:$1". */
  target?: string
  /** Like `target`, or "auto" to derive an SQL verb from the method's name. Default: "CALL". */
  verb?: string
}

/** Something that code can do in several ways, of which a repository usually prefers one. */
export interface Concern {
  id: string
  label: string
  variants: ConcernVariant[]
  /** Default: all languages. */
  language?: LanguageId
}

export interface ConcernVariant {
  id: string
  label: string
  /** Keywords that refer to this variant in written rules. */
  kw: string[]
  /** Regular expression that matches one use in a line. */
  ere: string
}

export interface SuggestedProfile {
  profile: Profile
  /** One sentence for each setting. */
  reasons: string[]
}
