import { flag, readText, writeText } from '../../../core/state/storage.ts'

const SORT = 'quillmap-tree-sort'

/** Whether the tree also lists the unchanged files of the map. */
export const showPassThrough = flag('quillmap-tree-pass', false)

let flow: boolean | undefined

/** Whether the files of a folder are sorted in review order instead of by name. */
export const flowOrder = {
  get on(): boolean {
    flow ??= readText(SORT) === 'flow'
    return flow
  },
  set on(on) {
    flow = on
    writeText(SORT, on ? 'flow' : 'tree')
  },
}
