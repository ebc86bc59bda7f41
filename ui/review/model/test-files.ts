import type { Layer } from '../../../common/records/profile.ts'

/** Whether the map and the pane label a file "Test". The review order counts more files as tests. */
export function isTestLabel(path: string, layer: Layer): boolean {
  return layer === 'test' || /\.(test|spec)\.[cm]?[jt]sx?$/.test(path) || /(^|\/)(__tests__|e2e)\//.test(path)
}
