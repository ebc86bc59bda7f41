import type { EffectKind, Layer, SuggestedProfile } from './profile.ts'

/** The scan of a whole repository at HEAD. Cached in its `.quillmap/atlas.json`. */
export interface Atlas {
  /** The format's version. Cached atlases with another version are scanned again. */
  version: 5
  /** Identifies the code that created the atlas. After a change to that code, the repository is scanned again. */
  reader: string
  /** The repository's folder name. */
  repo: string
  /** HEAD's commit id, or "none" before the first commit. */
  head: string
  /** ISO 8601. */
  scannedAt: string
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
  /** How the code accesses its database, if it does. */
  dataAccess: Pick<Convention, 'established' | 'variants'> | null
  /** Effects on known targets other than tables, with the files that have them. */
  effects: { target: string; kind: EffectKind; files: string[] }[]
  /** Most files first, each with the folders that contain most of them. */
  layers: { layer: Layer; files: number; dirs: { dir: string; files: number }[] }[]
  graphql: {
    queries: GraphqlField[]
    mutations: GraphqlField[]
    subscriptions: GraphqlField[]
    /** The number of types in the schema. */
    types: number
    /** The schema files. */
    files: string[]
  }
  conventions: Convention[]
  rules: AgentRule[]
  ruleFiles: string[]
  /** The path of the repository's profile, or a description if it is a block in the agents' rules. */
  profileSource: string | null
  /** Only set without a profile; null if the code suggests none. */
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

export interface StackEntry {
  name: string
  kind: StackKind
  /** How it was detected: a file, often with the package in it. */
  evidence: string
}

export interface AtlasTable {
  /** The name in lower case without underscores, so that different spellings match. */
  key: string
  name: string
  /** Where it is declared; `source` is the kind of declaration, such as "SQL migration". */
  sources: { source: string; file: string; line: number }[]
  fields: string[]
  readers: TableUse[]
  /** Files that write its rows or change its schema. */
  writers: TableUse[]
  /** Other names for it in the code, such as its model class. */
  aliases?: string[]
}

export interface TableUse {
  file: string
  /** The line of the first use. */
  line: number
  verbs: string[]
}

export interface GraphqlField {
  name: string
  file: string
  line: number
}

/** How the repository's code solves one concern, such as HTTP requests. */
export interface Convention {
  /** `id` and `label` are those of the concern. */
  id: string
  label: string
  /** The number of uses of all variants. */
  total: number
  /** The variants in use, most used first. */
  variants: ConventionVariant[]
  /** The label of the variant that the code has settled on, or null. */
  established: string | null
  /** No variant clearly dominates. */
  mixed: boolean
  /** Written rules about the concern. Each has its `variant`. */
  rules: RuleMatch[]
}

export interface ConventionVariant {
  id: string
  label: string
  /** The number of uses, and of files with uses. */
  count: number
  files: number
  /** Up to three paths, most uses first. */
  examples: string[]
}

/** A rule that the repository's owners have written for agents. */
export interface AgentRule {
  file: string
  line: number
  /** The heading above it; empty before the first one. */
  section: string
  text: string
}

/** A written rule about one variant of a concern. */
export interface RuleMatch extends AgentRule {
  /** Whether the rule allows the variant only in some cases, forbids it, or prefers it. */
  stance: 'conditional' | 'forbids' | 'prefers'
  /** The concern's label. */
  concern: string
  /**
   * The label of the variant that the rule is about, unless it is the finding's own. If the rule forbids the finding's
   * variant: the one to use instead.
   */
  variant?: string
}
