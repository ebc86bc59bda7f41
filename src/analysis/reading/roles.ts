import { basename } from 'node:path/posix'
import type { UiKind } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'
import { appliesTo, LAYERS, languageOf, ROLES } from '../../packs/registry.ts'
import { isProse } from '../../packs/shared/project.ts'
import type { AnalysisConfig, PathRule } from './config.ts'

// What a path says about these is sure, whatever the file holds.
const SURE_BY_PATH = new Set<Layer>(['test', 'schema', 'migration', 'config', 'ui'])
const STRONG_LAYERS = LAYERS.filter(({ weak }) => !weak)

/** A file's layer; without its text only the path decides, as far as it can. */
export function roleOf(path: string, { own }: Pick<AnalysisConfig, 'own'>, content: string): Layer {
  const wanted = own.find(({ match }) => match.test(path))
  if (wanted) return wanted.layer
  if (isProse(path)) return 'docs'
  const first = LAYERS.find(({ match }) => match.test(path))
  if (first && SURE_BY_PATH.has(first.layer)) return first.layer
  const placed = first?.weak ? classify(path, STRONG_LAYERS) : (first?.layer ?? 'other')
  return content ? roleInText(path, content, placed) : placed
}

/** What a file declares counts most, then its place, and last what it imports. */
function roleInText(path: string, content: string, placed: Layer): Layer {
  const language = languageOf(path)
  const roles = ROLES.filter((role) => appliesTo(role, language.id))
  const declared = roles.find(({ registers }) => registers?.test(content))
  if (declared) return declared.layer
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
