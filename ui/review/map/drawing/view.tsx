import {
  Background,
  MiniMap,
  type NodeChange,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
  useStore,
  useStoreApi,
} from '@xyflow/react'
import libraryStyles from '@xyflow/react/dist/base.css' with { type: 'text' }
import { startTransition, useEffect, useReducer, useRef } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { wideMode } from '../../../core/state/review-state.ts'
import type { MapBox, MapLink } from '../../model/map-records.ts'
import { arrange, startArrangement } from '../layout/arrangement.ts'
import {
  boundsOf,
  boxRect,
  COMPACT_ZOOM,
  firstView,
  fitView,
  heldView,
  isInSight,
  MAX_ZOOM,
  type MapColumn,
  MIN_ZOOM,
  type SavedLayout,
  type Size,
  settledView,
  type Viewport,
  viewOn,
  withBoxes,
  zoomClass,
  zoomedOn,
  zoomedView,
} from '../layout/geometry.ts'
import { writeLayout } from '../layout/saved-layout.ts'
import { BoxView } from './box-view.tsx'
import { ColumnHeads } from './column-heads.tsx'
import { type BoxNode, toNodes } from './graph-view.ts'
import { LinksView } from './links-view.tsx'
import { movement } from './motion.ts'

export interface MapProps {
  /** Another key means another map, with its own view and moved boxes. */
  mapKey: string
  boxes: readonly MapBox[]
  links: readonly MapLink[]
  /** Message for a map without boxes. */
  empty: string
  /** Whether to dim everything that isn't highlighted. */
  dim: boolean
  columns: readonly MapColumn[]
  /** The boxes that have to be visible: a group, or else a single one. */
  focusId: string | null
  focusIds: readonly string[] | null
  minimap: boolean
  onSelect(id: string): void
  onPane(): void
  onZoom(zoom: number): void
}

const roots = new WeakMap<Element, Root>()
/**
 * The size of each element when its map was created. Reading it for each update would force a layout of the unfinished
 * page.
 */
const areas = new WeakMap<Element, Size & { mapKey: string }>()

/**
 * Creates or updates the map in an element: immediately if it has the focus, otherwise after more urgent updates of the
 * page.
 */
export function mountMap(el: HTMLElement, props: MapProps): void {
  const root = roots.get(el) ?? makeRoot(el)
  const { mapKey } = props
  const last = areas.get(el)
  const area = last?.mapKey === mapKey ? last : { mapKey, width: el.clientWidth || 800, height: el.clientHeight || 600 }
  areas.set(el, area)
  const show = () =>
    root.render(
      <ReactFlowProvider key={mapKey} initialWidth={area.width} initialHeight={area.height}>
        <MapView {...props} area={area} />
      </ReactFlowProvider>,
    )
  if (el.contains(document.activeElement)) show()
  else startTransition(show)
}

export function clearMap(el: Element): void {
  roots.get(el)?.render(null)
}

function makeRoot(el: HTMLElement): Root {
  const style = document.createElement('style')
  style.textContent = libraryStyles
  // Insert these before our own styles, which override some of them.
  document.head.prepend(style)
  const root = createRoot(el)
  roots.set(el, root)
  return root
}

interface MapControls {
  zoomTo(zoom: number): void
  zoomBy(factor: number): void
  fit(): void
  resetLayout(): void
}

/** Set by the current map. */
let controls: MapControls | undefined

export const mapControls: MapControls = {
  zoomTo: (zoom) => controls?.zoomTo(zoom),
  zoomBy: (factor) => controls?.zoomBy(factor),
  fit: () => controls?.fit(),
  resetLayout: () => controls?.resetLayout(),
}

const MINIMAP_SIZE = { width: 160, height: 100 }
const NODE_TYPES = { box: BoxView }
/** Turns off the library's selection and keys, because the page has its own. */
const FIXED = {
  minZoom: MIN_ZOOM,
  maxZoom: MAX_ZOOM,
  onlyRenderVisibleElements: true,
  nodesConnectable: false,
  elementsSelectable: false,
  nodesFocusable: false,
  elevateNodesOnSelect: false,
  deleteKeyCode: null,
  selectionKeyCode: null,
  multiSelectionKeyCode: null,
  panActivationKeyCode: null,
  // Scrolling moves the map. With this key or Control, which the library handles by default, it zooms.
  panOnScroll: true,
  panOnScrollSpeed: 1,
  zoomActivationKeyCode: 'Meta',
  disableKeyboardA11y: true,
  // Tolerate small movements during a click.
  nodeDragThreshold: 3,
  nodeClickDistance: 3,
  proOptions: { hideAttribution: true },
}

function MapView({ mapKey, boxes, links, columns, area, ...props }: MapProps & { area: Size }) {
  const compact = useStore((state) => state.transform[2] < COMPACT_ZOOM)
  const zoomWords = useStore((state) => zoomClass(state.transform[2]))
  const [{ saved, moving }, arrangeBoxes] = useReducer(arrange, mapKey, startArrangement)
  const drawn = useRef<BoxNode[]>([])
  const rectOf = (box: MapBox) => (moving?.box.id === box.id ? moving.rect : boxRect(box, saved, compact))
  const nodes = toNodes(drawn.current, boxes, rectOf)
  drawn.current = nodes
  useEffect(() => writeLayout(mapKey, saved), [mapKey, saved])
  const settle = useControls(boxes, saved, () => arrangeBoxes('reset'))
  useFocusInSight(nodes, links, props.focusIds ?? (props.focusId === null ? [] : [props.focusId]))

  /** Ignores sizes that the library has only measured, because we set them ourselves. */
  const follow = (changes: NodeChange<BoxNode>[]) => {
    for (const change of changes) {
      const box = 'id' in change && boxes.find((each) => each.id === change.id)
      if (!box) continue
      if (change.type === 'position' && change.position) arrangeBoxes({ box, rect: rounded(change.position) })
      if (change.type !== 'dimensions' || change.resizing === undefined) continue
      if (change.resizing && change.dimensions) arrangeBoxes({ box, rect: rounded(change.dimensions) })
      else arrangeBoxes('drop')
    }
  }
  return (
    <ReactFlow
      {...FIXED}
      className={['fm', props.dim && 'dim', zoomWords].filter(Boolean).join(' ')}
      nodes={nodes}
      nodeTypes={NODE_TYPES}
      nodesDraggable={!compact}
      defaultViewport={firstView(boxes, area)}
      onNodesChange={follow}
      onNodeClick={(_, node) => props.onSelect(node.id)}
      onNodeDragStop={() => arrangeBoxes('drop')}
      onPaneClick={props.onPane}
      onMoveEnd={(_, view) => settle(view)}
    >
      <Background gap={22} size={1} />
      <LinksView links={links} nodes={nodes} />
      {boxes.length === 0 && <p className="nomap">{props.empty}</p>}
      <ZoomFollower onZoom={props.onZoom} />
      <ColumnHeads columns={columns} />
      {props.minimap && (
        <MiniMap pannable zoomable style={MINIMAP_SIZE} nodeClassName={(node) => node.className ?? ''} />
      )}
    </ReactFlow>
  )
}

/** Provides the map's controls. Returns a function to call when a movement has ended. */
function useControls(boxes: readonly MapBox[], saved: SavedLayout, reset: () => void): (view: Viewport) => void {
  const { getViewport, setViewport } = useReactFlow()
  const store = useStoreApi()
  const wasCompact = useRef(false)
  const go = (view: Viewport, duration: number) => {
    wasCompact.current = view.zoom < COMPACT_ZOOM
    void setViewport(view, movement(duration))
  }
  const settled = (view: Viewport) => {
    const changed = view.zoom < COMPACT_ZOOM !== wasCompact.current
    return changed && boxes.length > 0 ? settledView(boxes, saved, view, store.getState()) : view
  }
  useEffect(() => {
    const zoomTo = (zoom: number) => {
      const view = getViewport()
      const area = store.getState()
      const selected = boxes.find((box) => box.selected)
      const isSeen = selected && isInSight(boxRect(selected, saved, view.zoom < COMPACT_ZOOM), view, area)
      // Zoom in on the selected box if it is visible.
      const closer = isSeen && zoom > view.zoom
      const next = closer
        ? zoomedOn(selected, saved, view, zoom)
        : withBoxes(boxes, saved, settled(zoomedView(view, zoom, area)), area)
      go(next, 150)
    }
    controls = {
      zoomTo,
      zoomBy: (factor) => zoomTo(getViewport().zoom * factor),
      fit: () => go(fitView(boxes, saved, store.getState()), 250),
      resetLayout() {
        reset()
        go(fitView(boxes, {}, store.getState()), 300)
      },
    }
  })
  return (view) => {
    // This event is late. Don't correct the view while it is moving again, or the user's movement would be undone.
    const now = getViewport()
    if (now.x !== view.x || now.y !== view.y || now.zoom !== view.zoom) return
    const wanted = settled(view)
    const held = heldView(boxes, saved, wanted, store.getState())
    if (held !== view) go(held, wanted === view ? 150 : 0)
  }
}

/** Moves the view to the focused boxes when these change. */
function useFocusInSight(nodes: readonly BoxNode[], links: readonly MapLink[], ids: readonly string[]): void {
  const { getViewport, setViewport } = useReactFlow()
  const store = useStoreApi()
  const key = ids.join('\n')
  const isHidden = wideMode.on
  const wasHidden = useRef(false)
  const bringIn = () => {
    const rects = new Map(nodes.map((node) => [node.id, node.data.rect]))
    const drawn = (wanted: readonly string[]) => wanted.flatMap((id) => rects.get(id) ?? [])
    const focus = drawn(ids)
    const area = freeArea(store.getState())
    if (focus.length === 0 || area.width <= 0) return
    const neighbors = ids.length === 1 ? drawn(neighborsOf(ids[0]!, links)) : []
    const view = viewOn(focus, neighbors, boundsOf([...rects.values()]), getViewport(), area)
    if (view) void setViewport(view, movement(180))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the user may have moved the view in the meantime
  useEffect(bringIn, [key])
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    // Other boxes may have been selected while the map was hidden. The library knows its size again after the next
    // frame.
    if (wasHidden.current && !isHidden) requestAnimationFrame(() => setTimeout(bringIn))
    wasHidden.current = isHidden
  }, [isHidden])
}

/** Returns the size of the map without the pane, which covers a part of it in a narrow window. */
function freeArea({ width, height }: Size): Size {
  const drawer = document.querySelector<HTMLElement>('.drawer-open aside')
  return { width: width - (drawer?.offsetWidth ?? 0), height }
}

/** Returns the boxes that a box leads to, or if there are none, those that lead to it. */
function neighborsOf(id: string, links: readonly MapLink[]): string[] {
  const targets = links.filter((link) => link.source === id).map((link) => link.target)
  return targets.length > 0 ? targets : links.filter((link) => link.target === id).map((link) => link.source)
}

/** Passes the zoom on to the page, and to the styles, which keep names readable. */
function ZoomFollower({ onZoom }: Pick<MapProps, 'onZoom'>) {
  const zoom = useStore((state) => state.transform[2])
  const map = useStore((state) => state.domNode)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the page passes another function with each redraw
  useEffect(() => {
    if (zoom < COMPACT_ZOOM) map?.style.setProperty('--z', String(zoom))
    else map?.style.removeProperty('--z')
    onZoom(zoom)
  }, [zoom, map])
  return null
}

function rounded<T extends Record<string, number>>(values: T): T {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, Math.round(value)])) as T
}
