import type { MapNode } from '../../../common/records/map.ts'
import { perChange } from './per-change.ts'
import { flag } from './storage.ts'

/** Selected lines of a diff, counted in the file as it is now. */
export interface LineSelection {
  file: string
  /** Where the selection began. */
  anchor: number
  from: number
  to: number
}

/** Files that the pane lists in place of a node. */
export interface FileGroup {
  text: string
  files: string[]
}

/** A part of the change's walk plan that the map is narrowed to. */
export interface Chapter {
  /** The change's id. */
  at: string
  part: number
}

/** What is open and chosen in map and pane, as far as other rooms have to do with it. */
export const reviewState = Object.assign(
  perChange(() => ({
    lineSel: null as LineSelection | null,
    fileGroup: null as FileGroup | null,
    /** The key of the issue that the pane shows. */
    issueSel: null as string | null,
    showDismissed: false,
    /** The overview shows only this. */
    homeFilter: null as 'comments' | null,
    chapter: null as Chapter | null,
    /** Rows of the Flow tree that were opened and closed; null: all of them have their usual depth. */
    flowTreeOpen: new Map<string, boolean>(),
    treeAll: null as boolean | null,
  })),
  {
    agentTab: false,
    /** Only the pictures of the conversation. */
    agentShots: false,
  },
)

export const changedOnly = flag('quillmap-changed-only', false)
export const minimapOn = flag('quillmap-minimap', false)
/** The pane takes the whole window. */
export const wideMode = flag('quillmap-wide', false)

/** The map as it was drawn last. */
export const mapLayout = {
  layoutNodes: [] as readonly MapNode[],
  layoutPositions: new Map() as ReadonlyMap<string, { x: number; y: number }>,
  layoutEdges: [] as readonly { from: string; to: string }[],
  /** 1 is full size. */
  mapZoom: 1,
}
