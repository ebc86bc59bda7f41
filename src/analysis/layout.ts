import { basename } from 'node:path/posix'
import { groupBy } from '../../common/group-by.ts'
import { COLUMN, COLUMNS, type Column } from '../../common/map-columns.ts'
import type { MapEdge, MapNode } from '../../common/records/map.ts'
import type { Layer } from '../../common/records/profile.ts'
import { anyPattern } from '../packs/shared/any-pattern.ts'
import { isBrowserCode, isInFullStack, isNextToServer, isServerCode } from './effects/browser-code.ts'
import type { Entries } from './entries/entries.ts'
import { entryId } from './reading/map.ts'
import type { Run } from './reading/run.ts'

/** The layers of each column. All other files start in the services column. */
const LAYERS: Record<Column, readonly Layer[]> = {
  ui: ['ui'],
  entries: [],
  handlers: ['entry', 'schema'],
  services: ['service'],
  data: ['data', 'migration'],
  effects: [],
}
const ROUNDS = 4
const HELPERS = new Set<Layer>(['other', 'schema'])
/** Web clients and the helpers of templates. They belong to the UI even if no screen on the map uses them. */
const CLIENT = anyPattern(
  /^(?!.*\bserver\b)(?:.+\/)?(?:(?:[\w-]+[-_])?(?:frontend|front-end|spa|ui)|client-?side|(?<=^|^apps\/|^packages\/)client)\/.+\.(?:[cm]?[jt]s|json|gql|graphql)$/,
  /(?:^|\/)(?:client-?side\.[jt]s|templatetags\/.+\.py)$/,
)
/** Some applications have their server there, too. */
const WEB = /^web\/(?!.*\bserver\b).+\.(?:[cm]?[jt]s|json|gql|graphql)$/
const CODE = /\.[cm]?[jt]s$/
/** The settings of build tools, but not those of an application: `src/config.ts`, `app.config.ts` */
const OF_TOOLS = /(?:^|\/)(?!app\.)[\w.-]*(?:\.conf|\.config|\.setup|rc)\.[cm]?[jt]s$/
/** Next to it, the package of a client may have functions for a server. */
const SOURCE = /(?:^|\/)src\//
/** Helpers of components. Some servers call their parts components, too. */
const COMPONENTS = /^(?!.*\bserver\b)(?:.+\/)?(?<!packages\/)components?\/.+\.(?:[cm]?[jt]s|json|gql|graphql)$/
/** Translations. Those of a server may be for its mails. */
const TEXTS =
  /^(?!.*\bserver\b)(?:.+\/)?(?:i18n|intl|lang|languages|locales?|translations?)\/(?:.+\/)?[^/]+\.(?:json5?|pot?|xlf|arb)$/
/** `locales/da/messages.ts`, `i18n/pt-BR.js` */
const TEXT_MODULES =
  /^(?!.*\bserver\b)(?:.+\/)?(?:i18n|lang|languages|locales?|translations?)\/(?:.+\/)?[a-z]{2}(?:[-_][A-Za-z]{2,4})?(?:\/\w+)?\.[cm]?[jt]s$/
/** The shapes of requests and responses: `dto/order.go`, `order_serializers.py`, `organization.validation.ts` */
const SHAPES =
  /(?:^|\/)api\/models?(?:\/[^/]+)?\.go$|(?:^|[/._-])(?:dtos?|presentation|schemas?|serializers?_?)(?:\/(?:.+\/)?[^/]+)?\.(?:[cm]?[jt]s|py|go)$|(?<!\b(?:common|helpers?|lib|utils?)\/)(?<=^|[/.])(?:forms|validations?)\.(?:[cm]?[jt]s|py)$/i
/** `forms/order.py`, unless it has other code than forms */
const FORMS = /(?:^|\/)forms?(?:\/(?:.+\/)?[^/]+)?\.py$/
const hasForms = (text: string): boolean => /^class\s+\w+\([^)]*[fF]orm\w*[,)]|^from\s+\.\w+\s+import\b/m.test(text)
/** `schemas/service.go`, `configuration/schema/server.go` */
const NO_SHAPES = /\/(?:handlers?|services?)\.\w+$|(?:^|\/)config(?:uration)?\/(?:.+\/)?schemas?\//
/** The description of an API, but not a generated client. */
const OPEN_API = /^(?!.*\bclient\b)(?:.*[/.])?open-?api(?:\/index)?\.(?:[cm]?[jt]s|py|go)$/i
/** `openapi/orders/place.ts` */
const IN_OPEN_API = /(?:^|\/)open-?api\/.+\.[cm]?[jt]s$/i
const describesApi = (text: string): boolean => /\boperationId\s*:|\bZodOpenApi/.test(text)
/** Its schemas are those of tables. */
const DATABASE = /(?:^|\/)(?:db|database)\//
/** The rows that a Django application starts with */
const ROWS = /(?:^|\/)fixtures\/.+\.json$/

/**
 * Sets the column of each node: that of its layer, whatever calls it. Files without a layer of their own, such as
 * helpers, are placed with the screens if only screens use them.
 */
export function setColumns(
  run: Pick<Run, 'nodes' | 'edges' | 'workingFiles' | 'known'>,
  { handlesRoute }: Pick<Entries, 'handlesRoute'>,
): void {
  const { nodes, edges } = run
  for (const node of nodes.values()) {
    // The application may have its own kind of handlers.
    if (node.type === 'file' && node.layer === 'other' && handlesRoute(node.file)) node.layer = 'entry'
    node.col = columnOf(node, run)
  }
  const users = groupBy(edges, ({ to }) => to)
  const isOnScreen = ({ from }: MapEdge) => nodes.get(from)?.col === COLUMN.ui
  const helpers = new Set([...nodes.values()].filter(({ id, layer }) => HELPERS.has(layer) && users.has(id)))
  // One helper may use another.
  for (let round = 0; round < ROUNDS; round++)
    for (const helper of helpers)
      if (users.get(helper.id)!.every(isOnScreen)) {
        helper.col = COLUMN.ui
        helpers.delete(helper)
      }
}

const isForClient = (path: string, run: Pick<Run, 'workingFiles' | 'known'>): boolean =>
  CLIENT.test(path) ||
  (WEB.test(path) && !isInFullStack(run, path)) ||
  isNextToServer(run, path) ||
  isBrowserCode(run, path) ||
  (COMPONENTS.test(path) && !isServerCode(run, path))

function columnOf(node: MapNode, run: Pick<Run, 'workingFiles' | 'known'>): number {
  if (node.type !== 'file') return node.type === 'entry' ? COLUMN.entries : COLUMN.effects
  const { layer, file } = node
  const isSettings = layer === 'config' && CODE.test(file) && !OF_TOOLS.test(file)
  if ((HELPERS.has(layer) || layer === 'service' || isSettings) && isForClient(file, run)) return COLUMN.ui
  // The models of clients are those of their screens, and their routes lead to screens.
  if (layer === 'data' && CLIENT.test(file) && !isInFullStack(run, file)) return COLUMN.ui
  if (
    (layer === 'data' || (layer === 'entry' && SOURCE.test(file))) &&
    (isNextToServer(run, file) || isBrowserCode(run, file))
  )
    return COLUMN.ui
  if (layer === 'other' && (TEXTS.test(file) || TEXT_MODULES.test(file))) return COLUMN.ui
  if (layer === 'other' && ROWS.test(file)) return COLUMN.data
  if (layer === 'other' && (OPEN_API.test(file) || (IN_OPEN_API.test(file) && run.known(file, describesApi))))
    return COLUMN.handlers
  if (layer === 'other' && FORMS.test(file) && run.known(file, hasForms)) return COLUMN.handlers
  if (layer === 'other' && SHAPES.test(file) && !NO_SHAPES.test(file))
    return DATABASE.test(file) ? COLUMN.data : COLUMN.handlers
  return COLUMN[COLUMNS.find((column) => LAYERS[column].includes(layer)) ?? 'services']
}

/** Adds the folder to the labels of files with the same name. */
export function tellApart(nodes: Iterable<MapNode>): void {
  const files = [...nodes].filter((node) => node.type === 'file')
  const counts = new Map<string, number>()
  for (const { label } of files) counts.set(label, (counts.get(label) ?? 0) + 1)
  for (const node of files) {
    const shared = (counts.get(node.label) ?? 0) > 1
    if (shared && node.sub && node.sub !== '.' && !node.label.includes('/'))
      node.label = `${basename(node.sub)}/${node.label}`
  }
}

/** Sorts the entry points among the nodes by the order of their keys. All other nodes stay where they are. */
export function inStoryOrder(list: readonly MapNode[], order: readonly string[]): MapNode[] {
  const ranks = new Map(order.map((key, rank) => [entryId(key), rank]))
  const rank = ({ id }: MapNode) => ranks.get(id) ?? order.length
  const entries = list.filter(({ type }) => type === 'entry').sort((a, b) => rank(a) - rank(b))
  let next = 0
  return list.map((node) => (node.type === 'entry' ? entries[next++]! : node))
}
