import { dirname } from 'node:path/posix'
import { once } from '../../../common/once.ts'
import type { Layer, Profile, SinkRule, SuggestedProfile } from '../../../common/records/profile.ts'
import { committedFiles } from '../../git/files/committed-files.ts'
import { isText } from '../../git/files/hidden-text.ts'
import { listWorkingFiles } from '../../git/files/working-files.ts'
import { commitOf } from '../../git/history/refs.ts'
import { quoted } from '../../packs/contract.ts'
import { PatternSearch } from '../../packs/shared/pattern-search.ts'
import { IGNORE } from '../../packs/shared/project.ts'
import { serviceRegistry } from '../effects/services.ts'
import { roleOf } from '../reading/roles.ts'
import { type AnalysisConfig, analyzeConfig } from '../rules/config.ts'

const SCRIPT = /\.[cm]?[jt]sx?$/

const MEMBER = /^\s*\w+\??\s*:\s*[A-Z]\w*(?:Service|Manager|Client)\b/
const SERVICE_CALL = /\bservices\.\w+\.\w+\(/
const CALL = 'services\\.(\\w+)\\.(\\w+)\\('

// Suffixes of objects that are named after a table: `orderWriter.insertOne(…)`.
const SUFFIXES = 'Writer|Reader|Repository|Repo|Dao|Store|Table'
const ACCESS = new RegExp(`\\b([a-z]\\w*?)(${SUFFIXES})(?:\\([^)]*\\))?\\.([a-z]\\w*)\\(`)
const ACCESSOR = new RegExp(`\\bclass\\s+\\w+(${SUFFIXES})\\b`)
const WRITE = 'insert|create|update|delete|upsert|save|remove'
const READ = 'get|find|select|load|list|count|exists|paginate'
const WRITES = new RegExp(`^(?:${WRITE})`)
const READS = new RegExp(`^(?:${READ})`)

const ENTRY =
  /\b(?:Query|Mutation|Subscription)\s*:\s*\{|\.(?:Query|Mutation|Subscription)\.\w+\(\)|\b(?:router|app|server)\.(?:get|post|put|patch|delete)\(/

const search = once(() => new PatternSearch([MEMBER, SERVICE_CALL, ACCESS, ACCESSOR, ENTRY]))

const tellingLines = (text: string): string[] =>
  search()
    .possibleLines(text)
    .flatMap(({ text, patterns }) => (patterns.some((pattern) => pattern.test(text)) ? text : []))

interface CommittedLine {
  path: string
  text: string
}

/** Suggested rules, with reasons for the user. */
interface Noticed<T> {
  rules: T[]
  reasons: string[]
}

/** Data classes with the same suffix. */
interface Family {
  suffix: string
  receivers: Set<string>
  writes: number
  reads: number
}

/** Suggests a profile based on the code at `head`; null if nothing in it is specific to the repository. */
export function suggestProfile(
  repo: string,
  head = commitOf(repo, 'HEAD'),
  config = analyzeConfig(repo),
): SuggestedProfile | null {
  const files = committedFiles(repo, head)
  const paths = files.paths.filter((path) => SCRIPT.test(path) && !IGNORE.test(path))
  const texts = paths.filter((path) => !files.isLink(path))
  const lines = files
    .find(texts, 'telling lines', (text) => (isText(text) ? tellingLines(text) : []))
    .flatMap((found, at) => found.map((text): CommittedLine => ({ path: texts[at]!, text })))

  const services = servicesIn(lines)
  const families = familiesIn(lines)
  const sinks = families.map(sinksOf)
  const layers = layersFor(repo, config, paths, lines, services.rules[0], families)
  const reasons = [services, ...sinks, ...layers].flatMap((noticed) => noticed.reasons)
  if (reasons.length === 0) return null
  const sinkRules = sinks.flatMap(({ rules }) => rules)
  const layerRules = layers.flatMap(({ rules }) => rules)
  const profile = {
    ...(services.rules[0] && { services: services.rules[0] }),
    ...(sinkRules.length > 0 && { sinks: sinkRules }),
    ...(layerRules.length > 0 && { layers: layerRules }),
  }
  return { profile, reasons }
}

/** Returns a rule for the container of the services, if the code uses one. */
function servicesIn(lines: readonly CommittedLine[]): Noticed<NonNullable<Profile['services']>> {
  const members = new Map<string, number>()
  for (const { path, text } of lines) if (MEMBER.test(text)) members.set(path, (members.get(path) ?? 0) + 1)
  const [[registry, count] = ['', 0]] = [...members].sort(([, a], [, b]) => b - a)
  const calls = lines.reduce((sum, { text }) => sum + (text.match(new RegExp(SERVICE_CALL, 'g'))?.length ?? 0), 0)
  if (count < 5 || calls < 10) return { rules: [], reasons: [] }
  const reason = `${registry} lists ${count} services, called ${calls}× as services.<name>.<method>(…)`
  return { rules: [{ registry, call: CALL }], reasons: [reason] }
}

/** Ignores families with few classes or calls, such as the store of a cache. */
function familiesIn(lines: readonly CommittedLine[]): Family[] {
  const families = new Map<string, Family>()
  for (const { text } of lines)
    for (const [, receiver = '', suffix = '', method = ''] of text.matchAll(new RegExp(ACCESS, 'g'))) {
      const family = families.get(suffix) ?? { suffix, receivers: new Set(), writes: 0, reads: 0 }
      families.set(suffix, family)
      family.receivers.add(receiver)
      if (WRITES.test(method)) family.writes++
      else if (READS.test(method)) family.reads++
    }
  const usesOf = ({ writes, reads }: Family) => writes + reads
  const biggest = Math.max(0, ...[...families.values()].map(usesOf))
  return [...families.values()].filter(
    (family) => family.receivers.size >= 3 && usesOf(family) >= Math.max(30, biggest / 10),
  )
}

function sinksOf({ suffix, receivers, writes, reads }: Family): Noticed<SinkRule> {
  const rule = (kind: string, methods: string, verb: string): SinkRule => ({
    kind,
    match: `\\b(\\w+)${suffix}(?:\\([^)]*\\))?\\.((?:${methods})\\w*)\\(`,
    target: 'table:$1',
    verb,
  })
  const rules = [
    ...(writes >= 10 ? [rule('write', WRITE, 'auto')] : []),
    ...(reads >= 10 ? [rule('read', READ, 'SELECT')] : []),
  ]
  const counts = [...(writes >= 10 ? [`${writes} writes`] : []), ...(reads >= 10 ? [`${reads} reads`] : [])]
  const reason = `${receivers.size} …${suffix} classes are how tables are reached (${counts.join(', ')})`
  return { rules, reasons: rules.length > 0 ? [reason] : [] }
}

/** Suggests layers for folders whose names don't reveal them. */
function layersFor(
  repo: string,
  config: AnalysisConfig,
  paths: readonly string[],
  lines: readonly CommittedLine[],
  services: Profile['services'],
  families: readonly Family[],
): Noticed<{ layer: Layer; match: string }>[] {
  const filesWith = (pattern: RegExp) => [
    ...new Set(lines.flatMap(({ path, text }) => (pattern.test(text) ? path : []))),
  ]
  const propose = (layer: Layer, files: readonly string[], what: string) => {
    const missed = files.filter((path) => ![layer, 'test'].includes(roleOf(path, config, '')))
    const folders = missed.length < 3 ? [] : anchors(missed, paths)
    return {
      rules: folders.map((folder) => ({ layer, match: `^${quoted(folder)}/` })),
      reasons: folders.map((folder) => `${folder}/ holds ${what}`),
    }
  }
  const suffixes = families.map(({ suffix }) => suffix).join('|')
  const dataClasses = suffixes ? filesWith(new RegExp(`\\bclass\\s+\\w+(?:${suffixes})\\b`)) : []
  const registry = services && serviceRegistry(repo, { services }, new Set(listWorkingFiles(repo)))
  const implementing = new Set(registry?.byName.values())
  return [
    propose('data', dataClasses, 'the data-access classes'),
    propose('entry', filesWith(ENTRY), 'GraphQL resolvers and route handlers'),
    propose(
      'service',
      paths.filter((path) => implementing.has(path)),
      'the services the registry wires up',
    ),
  ]
}

/** Returns up to four folders that contain most of the files, and little else. */
export function anchors(files: readonly string[], all: readonly string[]): string[] {
  const hits = countUnder(files)
  const totals = countUnder(all)
  const candidates = [...hits]
    .filter(([folder, hit]) => hit >= 3 && hit / (totals.get(folder) ?? hit) >= 0.6)
    .sort(([a, hitsOfA], [b, hitsOfB]) => hitsOfB - hitsOfA || a.length - b.length)
  const taken: string[] = []
  let covered = 0
  for (const [folder, hit] of candidates) {
    if (taken.length === 4 || covered >= files.length * 0.8) break
    if (taken.some((above) => folder.startsWith(`${above}/`))) continue
    taken.push(folder)
    covered += hit
  }
  return taken
}

function countUnder(files: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const file of files)
    for (let folder = dirname(file); folder !== '.'; folder = dirname(folder))
      counts.set(folder, (counts.get(folder) ?? 0) + 1)
  return counts
}
