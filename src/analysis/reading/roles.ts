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

// For these layers, the path is sufficient, whatever the file contains.
const SURE_BY_PATH = new Set<Layer>(['test', 'schema', 'migration', 'config', 'ui'])
const STRONG_LAYERS = LAYERS.filter(({ weak }) => !weak)
const CONFIG = LAYERS.filter(({ layer }) => layer === 'config')

/** Returns the layer of a file. Without a text, only the path counts. */
export function roleOf(path: string, config: Pick<AnalysisConfig, 'own'>, content: string): Layer {
  const { layer, isSure } = roleByPath(path, config)
  return isSure || !content ? layer : roleInText(path, content, layer)
}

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

// By path. Every analysis needs the layers of all paths.
const placed = new LruCache<Placed>(16 * 1024 * 1024)

function placeOf(path: string): Placed {
  if (isProse(path) || DOCS_PAGE.test(path)) return { layer: 'docs', isSure: true }
  const first = LAYERS.find(({ match }) => match.test(path))
  if (first && SURE_BY_PATH.has(first.layer) && !mayBeCode(first.layer, path))
    return { layer: first.layer, isSure: true }
  if (DATA.test(path)) return { layer: CONFIG.some(({ match }) => match.test(path)) ? 'config' : 'other', isSure: true }
  const layer = first?.weak ? classify(path, STRONG_LAYERS) : (first?.layer ?? 'other')
  return { layer: TYPES.test(path) || (layer === 'data' && CLIENT.test(path)) ? 'other' : layer }
}

const DOCS_PAGE = /(?:^|\/)docs?\/(?:.+\/)?(?:[^/]+\.(?:html?|css)|searchindex\.js|_static\/.+)$/
// `create-order.types.ts` in the folder `order-router` handles no requests.
const TYPES = /(?:[./]|^)(?:types?|interfaces?)\.[cm]?tsx?$|\.d\.ts$|(?:^|\/)(?:types|interfaces)\/[^/]+\.ts$/
// The models of a client don't access the database.
const CLIENT = /(?:^|\/)(?:client|frontend|front-end|webapp)\//

// Configuration files of tools: `vite.config.ts`, `config/webpack.base.js`.
const TOLD =
  /(?:\.config|(?:^|\/)(?:babel|esbuild|eslint|jest|karma|metro|postcss|rollup|rspack|tailwind|vite|vitest|webpack)(?:[.-][^/]*)?)\.[cm]?[jt]s$/
/** Whether a file with "config" in its path may be ordinary code, such as `user-config.service.ts`. */
const mayBeCode = (layer: Layer, path: string): boolean => layer === 'config' && isSource(path) && !TOLD.test(path)
const SOME_FUNCTIONS = 2

const readings = new Map<Layer, Reading<Layer>>()

/**
 * Returns the reading for files to which their paths give this layer. There is one for each layer, because results are
 * cached by the function.
 */
function readingOf(placed: Layer): Reading<Layer> {
  const reading = readings.get(placed) ?? ((text, path) => (text ? roleInText(path, text, placed) : placed))
  readings.set(placed, reading)
  return reading
}

/** Checks what a file declares, then its path, and finally its imports. */
function roleInText(path: string, content: string, placed: Layer): Layer {
  const language = languageOf(path)
  const roles = ROLES.filter((role) => appliesTo(role, language.id))
  const declared = roles.find(({ registers }) => registers?.test(content))
  if (declared) return declared.layer
  // Generated clients and stubs are often named after a service, but aren't part of it.
  if (placed === 'service' && isWritten(content)) return 'other'
  if (placed === 'config') return language.functions(content).length >= SOME_FUNCTIONS ? 'service' : placed
  // A page in the folder `routes` that loads no data.
  if (placed === 'entry' && /\.[jt]sx$/.test(path)) return 'ui'
  if (placed !== 'other' && placed !== 'entry') return placed
  const imports = language.valueImports(content)
  const byImport = roles.filter(
    ({ imports: library, uses }) =>
      imports.some((specifier) => library?.test(specifier)) && (!uses || uses.test(content)),
  )
  // The router of a client is in a folder like `router`, too.
  if (placed === 'entry') return byImport.some(({ layer }) => layer === 'ui') ? 'ui' : placed
  return (byImport.find(({ layer }) => layer !== 'entry') ?? byImport[0])?.layer ?? 'other'
}

/** Returns the layer of the first matching rule, or "other". */
export const classify = (path: string, rules: readonly PathRule[]): Layer =>
  rules.find(({ match }) => match.test(path))?.layer ?? 'other'

const HOOK = /^use[A-Z0-9]/
const PAGE = /(?:^|\/)(?:pages|routes)\/|(?:^|\/)app\/(?:.+\/)?(?:page|layout|route)$|Page$/

export function uiKind(path: string): UiKind {
  const name = path.replace(/\.[^./]*$/, '')
  if (HOOK.test(basename(name))) return 'hook'
  return PAGE.test(name) ? 'page' : 'component'
}
