import type { MapNode } from '../../../common/records/map.ts'
import { perChange } from './per-change.ts'
import { flag } from './storage.ts'

/** Selected lines of a diff, by new line number. */
export interface LineSelection {
  file: string
  anchor: number
  from: number
  to: number
}

/** A list of files that the pane shows instead of a node. */
export interface FileGroup {
  text: string
  files: string[]
}

/** The part of the walk plan that the map is filtered by. */
export interface Chapter {
  /** The change's id. */
  at: string
  part: number
}

/** State of the map and the pane that other parts of the page use. */
export const reviewState = Object.assign(
  perChange(() => ({
    lineSel: null as LineSelection | null,
    fileGroup: null as FileGroup | null,
    /** The key of the open issue. */
    issueSel: null as string | null,
    showDismissed: false,
    homeFilter: null as 'comments' | null,
    chapter: null as Chapter | null,
    /**
     * Rows of the Flow tree that were opened or closed by hand. `treeAll` is the state of all others; null is the default
     * depth.
     */
    flowTreeOpen: new Map<string, boolean>(),
    treeAll: null as boolean | null,
  })),
  {
    agentTab: false,
    /** Whether to show only the images of the conversation. */
    agentShots: false,
  },
)

export const changedOnly = flag('quillmap-changed-only', false)
export const minimapOn = flag('quillmap-minimap', false)
/** Whether the pane fills the window. */
export const wideMode = flag('quillmap-wide', false)

/** The last layout of the map. */
export const mapLayout = {
  layoutNodes: [] as readonly MapNode[],
  layoutPositions: new Map() as ReadonlyMap<string, { x: number; y: number }>,
  layoutEdges: [] as readonly { from: string; to: string }[],
  mapZoom: 1,
}
