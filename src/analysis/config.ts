import type { EffectKind, LanguageId, Layer, Profile } from '../../common/records/profile.ts'
import type { OpRule } from '../packs/contract.ts'
import { CONCERNS, LANGUAGES, LAYERS, opsFor, type Tagged } from '../packs/registry.ts'

/** Gives a layer to the paths it fits. A weak rule that comes first for a path counts as absent. */
export interface PathRule {
  layer: Layer
  match: RegExp
  weak?: true
}

/** An op rule of the packs, or a `custom` one of the repository. */
export type ConfigOp = Omit<OpRule, 'kind'> & { kind: EffectKind; custom?: true }

/** By language, in the order in which they count: the repository's own first. */
export type ConfigOps = Readonly<Record<LanguageId, readonly ConfigOp[]>>

/** A concern of the packs or the repository; what has no language is for all. */
export type ConfigConcern = Tagged<{
  id: string
  label: string
  variants: readonly { id: string; label: string; kw: readonly string[]; ere: string }[]
}>

/** The packs' rules together with what is particular to one repository. */
export interface AnalysisConfig {
  /** The repository's own rules for layers. */
  own: readonly PathRule[]
  /** `own` and then the packs'. */
  layers: readonly PathRule[]
  ops: ConfigOps
  concerns: readonly ConfigConcern[]
  agentCommand: string | null
  services: Profile['services'] | null
}

/** The configuration of a worktree as it is now. */
export const analyzeConfig = (repo: string): AnalysisConfig => compileConfig(loadConfig(repo))

/** What the saved profile, `.quillmap.json` and the agents' rule files say about a repository, merged in this order. */
export function loadConfig(_repo: string): Profile {
  return {}
}

/** Throws the message of an expression that is none. */
export function compileConfig(_profile: Profile): AnalysisConfig {
  return {
    own: [],
    layers: LAYERS,
    ops: Object.fromEntries(LANGUAGES.map(({ id }) => [id, opsFor(id)])) as ConfigOps,
    concerns: CONCERNS,
    agentCommand: null,
    services: null,
  }
}

/** The name under which a repository's profile is saved. */
export function profileName(_repo: string): string {
  return ''
}

/** Where the repository's own profile comes from: a file's path, or words for a block in the agents' rules. */
export function profileSource(_repo: string): string | null {
  return null
}

/** Where git looks for a concern's code; undefined for its usual globs. */
export const globsOf = ({ language }: Pick<ConfigConcern, 'language'>): readonly string[] | undefined =>
  LANGUAGES.find(({ id }) => id === language)?.globs
