import type { FileNode } from '../../../common/records/map.ts'
import { layerLabels } from '../../core/change/change-words.ts'
import { capitalize } from '../../kit/pieces/text.ts'

const TEST_FILE = /\.(test|spec)\.[cm]?[jt]sx?$|(^|\/)(__tests__|e2e)\//

/** Returns the word for a file on the map, in the pane and in texts. The review order counts more files as tests. */
export function fileKindWord({ file, layer, ui }: FileNode): string {
  if (layer === 'test' || TEST_FILE.test(file)) return 'Test'
  return ui ? capitalize(ui) : (layerLabels[layer] ?? 'File')
}
