import { basename, dirname } from 'node:path/posix'
import { once } from '../../../common/once.ts'
import type { Layer } from '../../../common/records/profile.ts'
import { LruCache } from '../../base/lru-cache.ts'
import type { Reading } from '../../git/files/known-files.ts'
import type { Syntax } from '../../packs/contract.ts'
import { appliesTo, functionsOf, LAYERS, languageOf, perLanguage, ROLES, SCHEMAS } from '../../packs/registry.ts'
import { anyPattern } from '../../packs/shared/any-pattern.ts'
import { NO_CODE } from '../../packs/shared/code.ts'
import { layerByName } from '../../packs/shared/file-names.ts'
import { PatternSearch } from '../../packs/shared/pattern-search.ts'
import { DATA, isProse, isWritten, VENDORED } from '../../packs/shared/project.ts'
import type { AnalysisConfig } from '../rules/config.ts'
import { isSource } from '../text/source-files.ts'
import { declaresModels, declaresStore, isInDatabaseFolder } from './data-access.ts'
import type { Run } from './run.ts'

/** Returns the layer of a file. Without a text, only the path counts. */
export function roleOf(path: string, config: Pick<AnalysisConfig, 'own'>, content: string): Layer {
  const { layer, isSure } = placeOf(path, config)
  return isSure || !content ? layer : layerInText(content, path)
}

export function layerOf({ config, known }: Pick<Run, 'config' | 'known'>, path: string): Layer {
  const { layer, isSure } = placeOf(path, config)
  return isSure ? layer : known(path, layerInText)
}

interface Placed {
  layer: Layer
  /** Set if the path is sufficient, whatever the file contains. */
  isSure?: true
}

function placeOf(path: string, { own }: Pick<AnalysisConfig, 'own'>): Placed {
  const wanted = own.find(({ match }) => match.test(path))
  return wanted ? { layer: wanted.layer, isSure: true } : (placed.get(path) ?? placed.keep(path, placeByPath(path), 0))
}

// By path. Every analysis needs the layers of all paths.
const placed = new LruCache<Placed>(16 * 1024 * 1024)

function placeByPath(path: string): Placed {
  if (isProse(path) || DOCS_PAGE.test(path)) return { layer: 'docs', isSure: true }
  if (TYPES.test(path)) return { layer: 'other', isSure: true }
  const layer = LAYERS.find(({ match }) => match.test(path))?.layer
  // Files with this extension may contain only server actions, and `schema.ts` may contain the tables.
  const isOpen = layer === 'ui' ? JSX.test(path) : layer === 'schema' && isSource(path)
  if (layer) return isOpen ? { layer } : { layer, isSure: true }
  if (VENDORED.test(path)) return { layer: 'other', isSure: true }
  const named = EXAMPLES.test(path) ? 'docs' : (layerByName(path)?.layer ?? 'other')
  if (DATA.test(path)) return { layer: named === 'config' || named === 'docs' ? named : 'other', isSure: true }
  return { layer: named }
}

const DOCS_PAGE =
  /(?:^|\/)docs?\/(?:.+\/)?(?:[^/]+\.(?:html?|css)|[\w.-]*(?:spec|swagger|openapi)\.(?:json|ya?ml)|searchindex\.js|_static\/.+)$|(?:^|[/._-])(?:openapi|swagger)\.json$/
/** Unless it has routes, code next to the application only explains it. */
const EXAMPLES = /^(?:docs?|documentation|examples?|samples?)\//
const TYPES = /\.d\.[cm]?ts$/
const JSX = /\.[jt]sx$/
const JS = /\.[cm]?[jt]s$/
const RENDERS = /<\/|\/>/
/** In a plain script, other tags may be text. */
const RETURNS_TAG = /(?:\breturn|=>)\s*(?:\(\s*)?<[A-Za-z>]/
/** Without one, a file may only have routes that answer with a page or an image. */
const SHARES_COMPONENT =
  /^[ \t]*(?:export\s+(?:default\b|\{|(?:async\s+)?(?:const|function|class)\s+[A-Z])|module\.exports\b)/m
/** A program that sends mails */
const RENDERS_MAIL = /\brender(?:\w*Email|To\w+)\(\s*</
const SOME_FUNCTIONS = 2
const ACTS = /=>|\b(?:class|def|func|function)\b/

// `import place from './place'`, `module.exports.place = require('./place')`, `from .place import place`, `  place,`,
// `export const place = placeOrder`
const PASSES_ON = anyPattern(
  /^\s*(?:$|#|\/\/|\/?\*|[)\]}])|^(?:import|from|__all__|['"])|^export\s*(?:\*|=|\{|type\s*\{|default\b)/,
  /^(?:module\.)?exports\b[^(]*(?:\brequire\(|$)|^(?:const|let|var)\b.*\brequire\(/,
  /^\s+[\w$.'"]+(?:\s*:\s*(?:[\w$.]+|require\([^()]*\))|\s+as\s+\w+)?,?$|^export\s+const\s+[\w$]+\s*=\s*[\w$.]+;?$/,
)

/** Whether a file like `controllers/index.ts` only passes on the declarations of others. */
const onlyPassesOn = (text: string): boolean =>
  /\b(?:import|require|from)\b/.test(text) && text.split('\n').every((line) => PASSES_ON.test(line))

/** Servers may use the libraries of clients to send requests, or to render a page. */
const SERVER = /(?:^|\/)server\//

/** `components/orders/Orders.controller.ts` belongs to a component, unless it answers requests. */
const COMPONENTS = /(?:^|\/)components?\//

const MAY_SELL = /store\/[^/]+$/i

/** `.tmpl` and `.tpl` are also the templates of texts and settings. */
const TEMPLATE = /\.(?:gotmpl|tmpl|tpl)$/
const PAGE = /<(?:a|body|button|div|form|h[1-6]|head|html|input|li|link|main|p|script|section|span|svg|table|td|ul)\b/i

/** `storage/shared/orders.go`: code for several databases */
const STORAGE = /(?:^|\/)(?:storage|store)\//

/** The application may have its own functions to add routes. */
const ROUTER = /^(?!(?:.+\/)?(?:client|frontend|ui|web)\/)(?:.+\/)?(?:routes?|routers?)(?:\/index)?\.[cm]?[jt]s$/
const DJANGO_SETTINGS = /^INSTALLED_APPS\s*\+?=/m

/** `from .views import orders` */
const HANDLERS = /^\.\/?(?:controllers?|handlers|routes|views)$/

const ROLES_FOR = perLanguage((id) => ROLES.filter((role) => appliesTo(role, id)))
const SEARCHES = perLanguage((id) =>
  once(() => {
    const patterns = ROLES_FOR[id].flatMap(({ registers, handles, uses }) => [registers, handles, uses])
    return new PatternSearch(patterns.flatMap((pattern) => pattern ?? []))
  }),
)

const LONG_COMMENT = /^(?:\/\*|"""|''')/

const withoutLongComments = (text: string, syntax: Syntax): string =>
  text.replace(NO_CODE[syntax], (part) => (LONG_COMMENT.test(part) ? '' : part))

/** Checks what a file declares, then its name, and for vague names also its imports. */
const layerInText: Reading<Layer> = (text, path) => {
  const sendsMail = JSX.test(path) && RENDERS_MAIL.test(text) && !RETURNS_TAG.test(text)
  const layer = sendsMail ? (layerByName(path)?.layer ?? 'other') : placeOf(path, { own: [] }).layer
  if (!text) return layer
  if (TEMPLATE.test(path)) return layer === 'other' && PAGE.test(text) ? 'ui' : layer
  const hasTables = () => SCHEMAS.some(({ files, tables }) => files(path) && tables(text, path).length > 0)
  const language = languageOf(path)
  const roles = ROLES_FOR[language.id]
  const possible = once(() => SEARCHES[language.id]().possibleIn(text))
  const isIn = (pattern: RegExp | undefined) => !!pattern && possible().has(pattern) && pattern.test(text)
  const imports = once(() => language.valueImports(text))
  const uses = (wanted: Layer) =>
    roles.some(
      ({ layer, imports: library, uses }) =>
        layer === wanted && (library ? imports().some((each) => library.test(each)) : uses) && (!uses || isIn(uses)),
    )
  if (layer === 'schema') return hasTables() ? 'data' : uses('ui') ? 'ui' : layer
  const renders = JSX.test(path) ? !sendsMail && RENDERS.test(text) : path.endsWith('.js') && RETURNS_TAG.test(text)
  if (renders && SHARES_COMPONENT.test(text)) return 'ui'
  // Generated clients have the same methods as the server.
  const isHelper = () =>
    (layerByName(basename(path))?.layer === 'other' && layerByName(dirname(path))?.layer !== 'entry') || isWritten(text)
  const code = once(() => withoutLongComments(text, language.syntax))
  // Comments may show how to register something.
  const declares = (pattern: RegExp | undefined) => isIn(pattern) && pattern!.test(code())
  // A small program may have its routes and its tables in one file. The roles of entry points come first.
  const declared = roles.find(({ registers, handles }) => declares(registers) || (declares(handles) && !isHelper()))
  if (declared && (!renders || declared.layer === 'entry')) return declared.layer
  if (renders) return 'ui'
  if (layer === 'ui' || layer === 'docs') return layer
  if (hasTables()) return 'data'
  // Generated clients and stubs are often named after a service, but aren't part of it.
  if (isWritten(text)) return layer === 'data' && uses('data') ? layer : 'other'
  if (layer === 'config') {
    if (language.functions(text).length < SOME_FUNCTIONS || DJANGO_SETTINGS.test(text)) return layer
    const { nearer } = layerByName(path) ?? {}
    return nearer && nearer !== layer && uses(nearer) ? nearer : 'other'
  }
  // The router of a client is in a folder like `router`, too.
  if (layer !== 'service' && layer !== 'data' && !SERVER.test(path) && uses('ui')) return 'ui'
  if ((layer === 'other' || layer === 'data') && isInDatabaseFolder(path)) return 'data'
  if (layer === 'other' && STORAGE.test(path) && uses('data')) return 'data'
  if (layer === 'other') return onlyPassesOn(text) && imports().some((each) => HANDLERS.test(each)) ? 'entry' : layer
  if (layer === 'entry' && JS.test(path) && COMPONENTS.test(path)) return 'other'
  const { isVague, isModel, nearer } = layerByName(path) ?? {}
  if (isVague) {
    const isStore = () => layer === 'data' && declaresStore(text)
    const hasModels = () => isModel && declaresModels(text, path)
    const isRouter = () => layer === 'entry' && ROUTER.test(path)
    const passesOn = () => onlyPassesOn(text) && !MAY_SELL.test(path)
    return (
      [layer, nearer ?? layer, 'ui' as const].find(uses) ??
      (isStore() || hasModels() || isRouter() || passesOn() ? layer : 'other')
    )
  }
  if (nearer && layer !== 'entry' && uses(nearer)) return nearer
  // Next to services, a class without methods is a command or a record.
  const acts = layerByName(basename(path)) ? ACTS.test(text) : functionsOf(text, path).length > 0
  return acts || layer === 'entry' || onlyPassesOn(text) ? layer : 'other'
}
