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
import type { OpRule } from '../../packs/contract.ts'
import { CONCERNS, LANGUAGES, LAYERS, opsFor, type Tagged } from '../../packs/registry.ts'
import { sqlVerb } from '../../packs/shared/sql.ts'
import { expression } from '../text/expression.ts'
import { readSource } from '../text/source-text.ts'
import { profileOf } from './profile-shape.ts'
import { rulesOf } from './rule-files.ts'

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

const OWN_FILE = '.quillmap.json'

/** The files among which a repository's rule files are, and how they are read. */
export interface RuleSource {
  paths: readonly string[]
  read(path: string): string
}

/** The configuration of a worktree as it is now; its rule files come from the working copy unless a source is given. */
export const analyzeConfig = (repo: string, source?: RuleSource): AnalysisConfig =>
  compileConfig(loadConfig(repo, source))

/** What the saved profile, `.quillmap.json` and the agents' rule files say about a repository, merged in this order. */
export function loadConfig(repo: string, source?: RuleSource): Profile {
  const saved = savedProfile(repo)
  const own = [saved, ...ownProfiles(repo, source)]
  const main = mainCheckout(repo)
  // Any branch may name a command, and a shell runs it: only what stands in the main checkout counts. Its rule files are
  // looked for under the paths that are known already, for listing a large repository takes long.
  const trusted =
    main === repo
      ? own
      : [saved, ...ownProfiles(main, source && { paths: source.paths, read: (path) => readSource(main, path) })]
  // A review checkout holds somebody else's branch, where an expression could take for ever.
  const parts = reallyContains(home('reviews'), repo) ? trusted : own
  return {
    layers: parts.flatMap(({ layers = [] }) => layers),
    sinks: parts.flatMap(({ sinks = [] }) => sinks),
    concerns: parts.flatMap(({ concerns = [] }) => concerns),
    agentCommand: trusted.find(({ agentCommand }) => agentCommand)?.agentCommand,
    services: parts.find(({ services }) => services)?.services,
  }
}

/** Throws the message of an expression that is none. */
export function compileConfig({ layers = [], sinks = [], concerns = [], ...rest }: Profile): AnalysisConfig {
  const own = layers.map(({ layer, match }) => ({ layer, match: expression(match) }))
  const ops = sinks.map(compileSink)
  const replaced = new Set(concerns.map(({ id }) => id))
  return {
    own,
    layers: [...own, ...LAYERS],
    ops: Object.fromEntries(LANGUAGES.map(({ id }) => [id, [...ops, ...opsFor(id)]])) as unknown as ConfigOps,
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

/** The name under which a repository's profile is saved: that of its main checkout's folder. */
export const profileName = (repo: string): string => basename(mainCheckout(repo))

/** Where the repository's own profile comes from: a file's path, or words for a block in the agents' rules. */
export function profileSource(repo: string, source?: RuleSource): string | null {
  const file = [...savedFiles(repo), join(repo, OWN_FILE)].find((path) => existsSync(path))
  return file ?? (blocksOf(repo, source).length > 0 ? 'a quillmap block in the agent rules' : null)
}

/** The places of a saved profile: the person's own come before those that the program brings along. */
function savedFiles(repo: string): string[] {
  const origin = settingsOf(repo).values.get('remote.origin.url')?.trim() ?? ''
  // A clone in a folder of another name still finds its profile by its origin.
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

/** What the files of a worktree say, as the person or agent who works there has them now. */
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

/** Where git looks for a concern's code; undefined for its usual globs. */
export const globsOf = ({ language }: Pick<ConfigConcern, 'language'>): readonly string[] | undefined =>
  LANGUAGES.find(({ id }) => id === language)?.globs
