import type { EffectKind, Layer, SuggestedProfile } from './profile.ts'

/** What a scan learned about a whole repository as committed at HEAD; cached in its `.quillmap/atlas.json`. */
export interface Atlas {
  /** Of this format: a cached atlas of another version is scanned again. */
  version: 5
  /** Names the code that read it: a cached atlas of other code may lack what this one finds. */
  reader: string
  /** The name of the repository's folder. */
  repo: string
  /** HEAD's commit id; "none" before the first commit. */
  head: string
  /** In ISO 8601. */
  scannedAt: string
  /** How long the scan took. */
  ms: number
  files: {
    total: number
    /** Less than `total` only in huge repositories. */
    scanned: number
    code: number
  }
  /** Most files first. */
  languages: { name: string; files: number }[]
  stack: StackEntry[]
  /** Most used first. */
  tables: AtlasTable[]
  /** How the code reaches its database, when it does. */
  dataAccess: Pick<Convention, 'established' | 'variants'> | null
  /** Effects on a known place other than a table, with the files that have them. */
  effects: { target: string; kind: EffectKind; files: string[] }[]
  /** Most files first, each with the folders that hold most of them. */
  layers: { layer: Layer; files: number; dirs: { dir: string; files: number }[] }[]
  graphql: {
    queries: GraphqlField[]
    mutations: GraphqlField[]
    subscriptions: GraphqlField[]
    /** How many types the schema declares. */
    types: number
    /** The schema files. */
    files: string[]
  }
  conventions: Convention[]
  rules: AgentRule[]
  /** The files that hold `rules`. */
  ruleFiles: string[]
  /** The file that holds the repository's own profile, or words for a block in its agents' rules. */
  profileSource: string | null
  /** Only without a profile of its own; null when the code suggests none. */
  suggestedProfile?: SuggestedProfile | null
}

export type StackKind =
  | 'framework'
  | 'api'
  | 'orm'
  | 'database'
  | 'queue'
  | 'cache'
  | 'http'
  | 'external'
  | 'ai'
  | 'storage'
  | 'validation'
  | 'logging'
  | 'testing'
  | 'observability'
  | 'ui'
  | 'infra'
  | 'language'
  | 'library'
  | 'ci'

/** A technology the repository uses. */
export interface StackEntry {
  name: string
  kind: StackKind
  /** What gave it away: a file, often with the package it names. */
  evidence: string
}

export interface AtlasTable {
  /** The name in lower case without underscores, so that all its spellings meet. */
  key: string
  name: string
  /** Its declarations; `source` says of what sort, such as "SQL migration". */
  sources: { source: string; file: string; line: number }[]
  fields: string[]
  readers: TableUse[]
  /** Files that write its rows or alter it. */
  writers: TableUse[]
  /** Other names that code has for it, such as its model class. */
  aliases?: string[]
}

/** One file's use of a table. */
export interface TableUse {
  file: string
  /** Of the first use. */
  line: number
  verbs: string[]
}

export interface GraphqlField {
  name: string
  file: string
  line: number
}

/** How the repository's code goes about one concern. */
export interface Convention {
  /** The concern's, like `label`. */
  id: string
  label: string
  /** Uses of all variants. */
  total: number
  /** Those in use, most used first. */
  variants: ConventionVariant[]
  /** The label of the variant the code has settled on. */
  established: string | null
  /** No variant clearly leads. */
  mixed: boolean
  /** The written rules about it, each with the `variant` it speaks of. */
  rules: RuleMatch[]
}

export interface ConventionVariant {
  id: string
  label: string
  /** Uses, and the files that hold them. */
  count: number
  files: number
  /** Up to three paths, most uses first. */
  examples: string[]
}

/** One rule that the repository's owners wrote down for their agents. */
export interface AgentRule {
  file: string
  line: number
  /** The heading it stands under; empty before the first. */
  section: string
  text: string
}

/** A written rule that speaks about one way of doing a thing. */
export interface RuleMatch extends AgentRule {
  /** Allowed in some cases only, forbidden, or preferred. */
  stance: 'conditional' | 'forbids' | 'prefers'
  /** The concern's label. */
  concern: string
  /**
   * The label of the variant it speaks of, where that isn't plain from what cites the rule; of a rule that forbids the way it is
   * cited for, the one that it asks for instead.
   */
  variant?: string
}
