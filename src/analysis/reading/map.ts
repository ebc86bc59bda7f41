import { basename, dirname } from 'node:path/posix'
import type { EntryPoint } from '../../../common/records/findings.ts'
import type { CallPair, MapEdge, MapNode, UiKind } from '../../../common/records/map.ts'
import type { FileList } from '../../packs/contract.ts'
import { anyPattern } from '../../packs/shared/any-pattern.ts'

type NewNode<N> = N extends MapNode ? Omit<N, 'col' | 'ui'> : never

interface MapOfRun {
  nodes: Map<string, MapNode>
  workingFiles?: FileList
}

/** Adds a node, unless there is one with the same id. Its column is set later. */
export function addNode({ nodes, workingFiles }: MapOfRun, node: NewNode<MapNode>): void {
  const ui = node.type === 'file' && node.layer === 'ui' ? uiKind(node.file, workingFiles) : undefined
  if (!nodes.has(node.id)) nodes.set(node.id, { ...node, ...(ui && { ui }), col: 0 } as MapNode)
}

/** The edges of the map, in the order in which they were added. */
export class Edges implements Iterable<MapEdge> {
  readonly #byEnds = new Map<string, MapEdge>()
  readonly #unknown = new Set<MapEdge>()

  /**
   * Returns the edge with these ends and this label, and adds it if necessary. An existing edge keeps its kind. An edge
   * from a node to itself is returned, but not added to the map.
   */
  addEdge(wanted: Pick<MapEdge, 'from' | 'to' | 'kind' | 'label' | 'indirect'>): MapEdge {
    const key = [wanted.from, wanted.to, wanted.label].join('\0')
    const edge = this.#byEnds.get(key) ?? { ...wanted, fns: [] }
    if (edge.from !== edge.to) this.#byEnds.set(key, edge)
    return edge
  }

  /** Adds the calls that an edge represents. Undefined means that they are unknown. */
  addCalls(edge: MapEdge, calls: readonly CallPair[] | undefined): void {
    if (!calls) this.#unknown.add(edge)
    edge.calls ??= []
    for (const call of calls ?? [])
      if (!edge.calls.some(({ from, to }) => from === call.from && to === call.to)) edge.calls.push(call)
  }

  /** Removes the known calls of edges that also have unknown ones, so that these edges are followed as a whole. */
  dropUnsureCalls(): void {
    for (const edge of this.#unknown) delete edge.calls
  }

  [Symbol.iterator](): Iterator<MapEdge> {
    return this.#byEnds.values()
  }
}

export const fileId = (path: string): string => `file:${path}`
export const entryId = (key: string): string => `op:${key}`
export const sinkId = (target: string): string => `sink:${target}`

export const fileLabel = (path: string): { label: string; sub: string } => ({
  label: basename(path),
  sub: dirname(path),
})

/** Returns the label of edges to and from an entry point. */
export const operationWord = ({ root }: Pick<EntryPoint, 'root'>): string => root.toLowerCase()

const HOOK = /(?:^|\/)(?:use(?:[A-Z0-9]|-(?!cases?\b))[^/]*|hooks?|hooks\/(?!index\.)[^/]+)\.[cm]?[jt]sx?$/
/** Styles, and code without elements of a page */
const NO_COMPONENT = anyPattern(
  /\.(?:css|s[ac]ss|less|py)$|(?<!\.(?:component|page|stories))\.[cm]?ts$/,
  /(?:^|\/)(?:static(?:[-_]src)?|public|assets|htdocs|wwwroot)\/.+\.js$|(?:^|\/)(?:constants?|helpers?|messages|utils?)\.js$/,
)
const TEMPLATE =
  /\.(?:html?|gohtml|templ|hbs|handlebars|mustache|liquid|edge|ejs|erb|eta|mako|marko|pug|njk|jinja2?|twig)$/
const PARTIAL = anyPattern(
  /(?:^|\/)(?:components?|fragments?|includes?|layouts?|macros?|partials?|shared|snippets|widgets)\//,
  /(?:^|\/)_[^/]*$|(?:^|[/_-])(?:base|foot(?:er)?|head(?:er)?|layout|macros?|menu|nav(?:bar|igation)?|sidebar|utils)\.[^/]*$/,
)
const PAGE = /(?<!\bapps)(?:^|\/)app\/(?:.+\/)?(?:page|layout|route)\.\w+$|Page\.\w+$/
const PAGE_FOLDER = /(?:^|\/)(?:(?:[Pp]ages|routes)\/|views\/.+\.vue$)/
/** Components in the folder of their page. */
const PART_OF_PAGE = anyPattern(
  /(?:^|\/)(?:[Pp]ages|routes|views)\/(?:.+\/)?[Cc]omponents?\//,
  /(?:Component|Button|Dialog|Drawer|Dropdown|Modal|Popover|Toolbar|Tooltip)\.\w+$/,
  // `components/pages/orders/table.tsx`, but not `components/pages/orders/index.tsx`
  /(?:^|\/)components\/(?:.+\/)?pages\/.+\/(?!index\.)[^/]+$/,
  // SvelteKit: all names without a plus. With other routers, pages have names like `OrdersRoute`.
  /(?:^|\/)routes\/(?:.+\/)?[^+/][^/]*(?<!Routes?)\.svelte$/,
  // TanStack Router: `-table.tsx`
  /(?:^|\/)routes\/(?:.+\/)?-/,
  // Remix: `+shared/table.tsx`, or `orders.$id/table.tsx` next to `orders.$id/route.tsx`
  /(?:^|\/)app\/routes\/(?:.+\/)?(?:\+[^/]+|[^/]*\.[^/]*[^+/])\/(?!(?:route|index)\.)[^/]+$/,
)

// `pages/orders/Editor.tsx`: routers that take every file for a page have names in lower case.
const WITH_OWN_FOLDER = /^(.*\/([\w-]+))\/([A-Z]\w*)(\.\w+)$/
const FOR_PAGES = /^(?:pages|routes|views)$/

/**
 * Whether the folder of a file has another one that is the page: `index.tsx`, or `Orders.tsx` in `Orders`. The index
 * may only pass on a page like `ShopOrders.tsx`.
 */
function isNextToPage(path: string, files: FileList): boolean {
  const [, folder = '', subject = '', name = '', extension = ''] = WITH_OWN_FOLDER.exec(path) ?? []
  if (!name || name.endsWith(subject) || FOR_PAGES.test(subject)) return false
  return ['index', subject, `${subject}Page`].some(
    (page) => page !== name && files.has(`${folder}/${page}${extension}`),
  )
}

export function uiKind(path: string, files: FileList = new Set()): UiKind | undefined {
  if (HOOK.test(path)) return 'hook'
  if (NO_COMPONENT.test(path)) return undefined
  // Angular
  if (/\.component\.\w+$/.test(path)) return /[-.]page\.component\.\w+$/.test(path) ? 'page' : 'component'
  if (TEMPLATE.test(path)) return PARTIAL.test(path) ? 'component' : 'page'
  const isPage = PAGE.test(path) || (PAGE_FOLDER.test(path) && !PART_OF_PAGE.test(path) && !isNextToPage(path, files))
  return isPage ? 'page' : 'component'
}
