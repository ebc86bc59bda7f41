import { readJson, writeJson } from '../../../core/state/storage.ts'
import type { SavedLayout } from './geometry.ts'

const layoutKey = (mapKey: string) => `quillmap-map-v4-${mapKey}`

export function readLayout(mapKey: string): SavedLayout {
  return readJson<SavedLayout>(layoutKey(mapKey), {})
}

export function writeLayout(mapKey: string, layout: SavedLayout): void {
  writeJson(layoutKey(mapKey), Object.keys(layout).length > 0 ? layout : undefined)
}
