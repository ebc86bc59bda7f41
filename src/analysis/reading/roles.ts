import { basename } from 'node:path/posix'
import type { UiKind } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'
import { LruCache } from '../../base/lru-cache.ts'
import type { Reading } from '../../git/files/known-files.ts'
import { appliesTo, LAYERS, languageOf, ROLES } from '../../packs/registry.ts'
import { DATA, isProse, isWritten } from '../../packs/shared/project.ts'
import type { AnalysisConfig, PathRule } from '../rules/config.ts'
import { isSource } from '../text/source-files.ts'
import type { Run } from './run.ts'

// What a path says about these is sure, whatever the file holds.
const SURE_BY_PATH = new Set<Layer>(['test', 'schema', 'migration', 'config', 'ui'])
const STRONG_LAYERS = LAYERS.filter(({ weak }) => !weak)
const CONFIG = LAYERS.filter(({ layer }) => layer === 'config')

/** A file's layer; without its text only the path decides, as far as it can. */
export function roleOf(path: string, config: Pick<AnalysisConfig, 'own'>, content: string): Layer {
  const { layer, isSure } = roleByPath(path, config)
  return isSure || !content ? layer : roleInText(path, content, layer)
}

/** The same for a file of the worktree. */
export function layerOf({ config, known }: Pick<Run, 'config' | 'known'>, path: string): Layer {
  const { layer, isSure } = roleByPath(path, config)
  return isSure ? layer : known(path, readingOf(layer))
}

interface Placed {
  layer: Layer
  isSure?: true
}

function roleByPath(path: string, { own }: Pick<AnalysisConfig, 'own'>): Placed {
  const wanted = own.find(({ match }) => match.test(path))
  return wanted ? { layer: wanted.layer, isSure: true } : (placed.get(path) ?? placed.keep(path, placeOf(path), 0))
}

// Every analysis asks for the layers of all paths.
const placed = new LruCache<Placed>(16 * 1024 * 1024)

function placeOf(path: string): Placed {
  if (isProse(path)) return { layer: 'docs', isSure: true }
  const first = LAYERS.find(({ match }) => match.test(path))
  if (first && SURE_BY_PATH.has(first.layer) && !mayBeCode(first.layer, path))
    return { layer: first.layer, isSure: true }
  if (DATA.test(path)) return { layer: CONFIG.some(({ match }) => match.test(path)) ? 'config' : 'other', isSure: true }
  return { layer: first?.weak ? classify(path, STRONG_LAYERS) : (first?.layer ?? 'other') }
}

// What tools are told, as `vite.config.ts`, is sure.
const TOLD = /\.config\.[cm]?[jt]s$/
/** Whether only the text tells that it configures: `user-config.service.ts` has that word, too. */
const mayBeCode = (layer: Layer, path: string): boolean => layer === 'config' && isSource(path) && !TOLD.test(path)
const SOME_FUNCTIONS = 2

const readings = new Map<Layer, Reading<Layer>>()

/** Reads the layer of files that their paths give this one. */
function readingOf(placed: Layer): Reading<Layer> {
  const reading = readings.get(placed) ?? ((text, path) => (text ? roleInText(path, text, placed) : placed))
  readings.set(placed, reading)
  return reading
}

/** What a file declares counts most, then its place, and last what it imports. */
function roleInText(path: string, content: string, placed: Layer): Layer {
  const language = languageOf(path)
  const roles = ROLES.filter((role) => appliesTo(role, language.id))
  const declared = roles.find(({ registers }) => registers?.test(content))
  if (declared) return declared.layer
  // Clients and stubs are mostly named after a service, and do nothing for it.
  if (placed === 'service' && isWritten(content)) return 'other'
  if (placed === 'config') return language.functions(content).length >= SOME_FUNCTIONS ? 'service' : placed
  if (placed !== 'other') return placed
  const imports = language.valueImports(content)
  const byImport = roles.filter((role) => imports.some((specifier) => role.imports?.test(specifier)))
  return (byImport.find(({ layer }) => layer !== 'entry') ?? byImport[0])?.layer ?? 'other'
}

/** The layer that the first fitting rule gives a path, else "other". */
export const classify = (path: string, rules: readonly PathRule[]): Layer =>
  rules.find(({ match }) => match.test(path))?.layer ?? 'other'

const HOOK = /^use[A-Z0-9]/
const PAGE = /(?:^|\/)(?:pages|routes)\/|(?:^|\/)app\/(?:.+\/)?(?:page|layout|route)$|Page$/

/** What kind of UI file a path stands for. */
export function uiKind(path: string): UiKind {
  const name = path.replace(/\.[^./]*$/, '')
  if (HOOK.test(basename(name))) return 'hook'
  return PAGE.test(name) ? 'page' : 'component'
}
