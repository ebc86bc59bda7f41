import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import { jsonIn } from '../../../common/json-values.ts'
import type { EffectKind, LanguageId, Layer, Profile, SinkRule } from '../../../common/records/profile.ts'
import { reallyContains } from '../../base/files/paths.ts'
import { home, PKG_ROOT } from '../../base/state/home.ts'
import { listWorkingFiles } from '../../git/files/working-files.ts'
import { mainCheckout } from '../../git/worktree/main-checkout.ts'
import { settingsOf } from '../../git/worktree/settings.ts'
import type { ConcernVariant, OpRule } from '../../packs/contract.ts'
import { CONCERNS, LANGUAGES, opsFor, perLanguage, type Tagged } from '../../packs/registry.ts'
import { sqlVerb } from '../../packs/shared/sql.ts'
import { expression } from '../text/expression.ts'
import { readSource } from '../text/source-text.ts'
import { profileOf } from './profile-shape.ts'
import { rulesOf } from './rule-files.ts'

/** Assigns a layer to matching paths. */
export interface PathRule {
  layer: Layer
  match: RegExp
}

/** An op rule of the packs or, with `custom`, of the repository. */
export type ConfigOp = Tagged<Omit<OpRule, 'kind'> & { kind: EffectKind; custom?: true }>

/** By language, in order of precedence: the repository's own rules come first. */
export type ConfigOps = Readonly<Record<LanguageId, readonly ConfigOp[]>>

/** A concern of the packs or the repository. Without a language, it applies to all of them. */
export type ConfigConcern = Tagged<{
  id: string
  label: string
  variants: readonly ConcernVariant[]
}>

/** The rules of the packs, combined with those of the repository. */
export interface AnalysisConfig {
  /** The repository's own rules for layers. */
  own: readonly PathRule[]
  ops: ConfigOps
  concerns: readonly ConfigConcern[]
  agentCommand: string | null
  services: Profile['services'] | null
}

const OWN_FILE = '.quillmap.json'

/** Provides the rule files of a repository. `paths` may contain any other files, too. */
export interface RuleSource {
  paths: readonly string[]
  read(path: string): string
}

/** Returns the current configuration of a worktree. By default, its rule files are read from the working copy. */
export const analyzeConfig = (repo: string, source?: RuleSource): AnalysisConfig =>
  compileConfig(loadConfig(repo, source))

/** Merges the saved profile, `.quillmap.json` and the blocks in the agents' rule files, in this order of precedence. */
export function loadConfig(repo: string, source?: RuleSource): Profile {
  const saved = savedProfile(repo)
  const own = [saved, ...ownProfiles(repo, source)]
  const main = mainCheckout(repo)
  // The agent's command runs in a shell, and any branch could change it, so it is only taken from the main checkout.
  // Its rule files are searched under the known paths, because listing a large repository is slow.
  const trusted =
    main === repo
      ? own
      : [saved, ...ownProfiles(main, source && { paths: source.paths, read: (path) => readSource(main, path) })]
  // A review checkout contains someone else's branch, and a malicious pattern could run forever.
  const parts = reallyContains(home('reviews'), repo) ? trusted : own
  return {
    layers: parts.flatMap(({ layers = [] }) => layers),
    sinks: parts.flatMap(({ sinks = [] }) => sinks),
    concerns: parts.flatMap(({ concerns = [] }) => concerns),
    agentCommand: trusted.find(({ agentCommand }) => agentCommand)?.agentCommand,
    services: parts.find(({ services }) => services)?.services,
  }
}

/** Throws if the profile contains an invalid pattern. */
export function compileConfig({ layers = [], sinks = [], concerns = [], ...rest }: Profile): AnalysisConfig {
  const own = layers.map(({ layer, match }) => ({ layer, match: expression(match) }))
  const ops = sinks.map(compileSink)
  const replaced = new Set(concerns.map(({ id }) => id))
  return {
    own,
    ops: perLanguage((id) => [...ops, ...opsFor(id)]),
    concerns: [...CONCERNS.filter(({ id }) => !replaced.has(id)), ...concerns],
    agentCommand: rest.agentCommand ?? null,
    services: rest.services ?? null,
  }
}

function compileSink(rule: SinkRule): ConfigOp {
  const { kind = 'write', match, flags, target = 'custom:$1', verb = 'CALL' } = rule
  const fill = (template: string, groups: RegExpExecArray, put = (group: string) => group) =>
    template.replace(/\$(\d)/g, (_, n) => put(groups[Number(n)] ?? ''))
  return {
    kind,
    re: expression(match, flags),
    custom: true,
    goesBy: () => JSON.stringify(rule),
    target: (groups) => fill(target, groups),
    verb: (groups) =>
      verb === 'auto' ? sqlVerb(groups[2] || groups[1] || '') : fill(verb, groups, (group) => group.toUpperCase()),
  }
}

/** Returns the name under which a repository's profile is saved, which is the folder name of its main checkout. */
export const profileName = (repo: string): string => basename(mainCheckout(repo))

/**
 * Returns the source of a repository's profile for the user: a path, or a description of the block in the agents'
 * rules. Null if there is none.
 */
export function profileSource(repo: string, source?: RuleSource): string | null {
  const file = [...savedFiles(repo), join(repo, OWN_FILE)].find((path) => existsSync(path))
  return file ?? (blocksOf(repo, source).length > 0 ? 'a quillmap block in the agent rules' : null)
}

/** Returns the possible paths of a saved profile. The user's own ones come before those that are included in Quillo. */
function savedFiles(repo: string): string[] {
  const origin = settingsOf(repo).values.get('remote.origin.url')?.trim() ?? ''
  // A clone may have another folder name, so the name of its origin counts as well.
  const [, originName = ''] = /([\w.-]+?)(?:\.git)?$/.exec(origin) ?? []
  const names = new Set([profileName(repo), originName].filter(Boolean))
  return [home('profiles'), join(PKG_ROOT, 'profiles')].flatMap((folder) =>
    [...names].map((name) => join(folder, `${name}.json`)),
  )
}

function savedProfile(repo: string): Profile {
  for (const file of savedFiles(repo)) {
    const value = attempt(() => JSON.parse(readFileSync(file, 'utf8')))
    if (value !== undefined) return profileOf(value)
  }
  return {}
}

/** Returns the profiles in the working files of a worktree, including uncommitted edits. */
const ownProfiles = (repo: string, source?: RuleSource): Profile[] =>
  [jsonIn(readSource(repo, OWN_FILE)), ...blocksOf(repo, source)].map(profileOf)

function blocksOf(repo: string, source?: RuleSource): unknown[] {
  try {
    const { paths, read } = source ?? { paths: listWorkingFiles(repo), read: (path) => readSource(repo, path) }
    return rulesOf(paths, read).blocks
  } catch {
    return []
  }
}

/** Returns the globs of a concern's language; undefined if it has none. */
export const globsOf = ({ language }: Pick<ConfigConcern, 'language'>): readonly string[] | undefined =>
  LANGUAGES.find(({ id }) => id === language)?.globs
