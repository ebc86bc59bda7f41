import type { FileNode } from '../../../common/records/map.ts'
import { layerLabels } from '../../core/change/change-words.ts'
import { capitalize } from '../../kit/pieces/text.ts'

const TEST_FILE = /\.(test|spec)\.[cm]?[jt]sx?$|(^|\/)(__tests__|e2e)\//
const COMPONENT = /\.(vue|svelte|[jt]sx|component\.[jt]s)$/

/** Returns the word for a file on the map, in the pane and in texts. The review order counts more files as tests. */
export function fileKindWord({ file, layer, ui }: Pick<FileNode, 'file' | 'layer' | 'ui'>): string {
  if (layer === 'test' || TEST_FILE.test(file)) return 'Test'
  if (ui && ui !== 'component') return capitalize(ui)
  // Styles, templates and stores aren't components.
  if (ui || layer === 'ui') return COMPONENT.test(file) ? 'Component' : 'UI'
  return layerLabels[layer] ?? 'File'
}
