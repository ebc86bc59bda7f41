import type { PageBox } from '../../../common/records/page-notes.ts'
import { callText } from '../view/evaluate.ts'
import type { WatchedTab } from '../view/watched-tab.ts'
import type { PageElement, PageNode } from './page-types.ts'

// Nodes are identified by the browser's own ids, which are valid as long as the node is part of its page.

export async function scrollOf(watched: WatchedTab): Promise<{ x: number; y: number }> {
  const view = (await watched.call('Page.getLayoutMetrics'))?.cssVisualViewport
  return { x: view?.pageX ?? 0, y: view?.pageY ?? 0 }
}

/** Returns the node at a point of the visible page, even in an inner frame. */
export async function nodeAt(watched: WatchedTab, x: number, y: number): Promise<number | undefined> {
  const scroll = await scrollOf(watched)
  const hit = await watched.call('DOM.getNodeForLocation', {
    x: Math.round(x + scroll.x),
    y: Math.round(y + scroll.y),
    includeUserAgentShadowDOM: false,
    ignorePointerEventsNone: true,
  })
  return hit?.backendNodeId
}

/** Returns undefined if the node isn't visible. */
export async function boxOf(watched: WatchedTab, backendNodeId: number): Promise<PageBox | undefined> {
  const [quad = []] = (await watched.call('DOM.getContentQuads', { backendNodeId }))?.quads ?? []
  if (quad.length < 8) return undefined
  const [xs, ys] = [0, 1].map((first) => quad.filter((_, at) => at % 2 === first)) as [number[], number[]]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y }
}

/** Calls `use` with a node as an object of this context, by default the page's own. Undefined if the node is gone. */
export async function withObject<T>(
  watched: WatchedTab,
  backendNodeId: number,
  use: (objectId: string) => Promise<T>,
  executionContextId?: number,
): Promise<T | undefined> {
  const { objectId } = (await watched.call('DOM.resolveNode', { backendNodeId, executionContextId }))?.object ?? {}
  return objectId === undefined ? undefined : released(watched, objectId, use)
}

/** Returns the node that `find` returns. It runs isolated from the page's scripts. */
export async function findNode<Given extends unknown[]>(
  watched: WatchedTab,
  find: (...given: Given) => PageElement | null,
  ...given: Given
): Promise<number | undefined> {
  const contextId = await watched.isolated()
  const found =
    contextId && (await watched.call('Runtime.evaluate', { expression: callText(find, ...given), contextId }))
  const objectId = found && found.result.subtype === 'node' && found.result.objectId
  if (!objectId) return undefined
  return released(
    watched,
    objectId,
    async () => (await watched.call('DOM.describeNode', { objectId }))?.node.backendNodeId,
  )
}

/** Runs a function with a node's object, in the object's own context. Returns undefined if it fails. */
export async function callOn<Given extends unknown[], Result>(
  watched: WatchedTab,
  objectId: string,
  run: (node: PageNode, ...given: Given) => Result,
  ...given: Given
): Promise<Result | undefined> {
  const answer = await watched.call('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: String(run),
    arguments: [{ objectId }, ...given.map((value) => ({ value }))],
    returnByValue: true,
  })
  return answer && !answer.exceptionDetails ? (answer.result.value as Result) : undefined
}

/** Without this, the object would stay in the page's memory. */
async function released<T>(watched: WatchedTab, objectId: string, use: (objectId: string) => Promise<T>): Promise<T> {
  try {
    return await use(objectId)
  } finally {
    void watched.call('Runtime.releaseObject', { objectId })
  }
}
