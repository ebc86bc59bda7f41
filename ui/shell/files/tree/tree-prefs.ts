import { flag, readText, writeText } from '../../../core/state/storage.ts'

const SORT = 'quillmap-tree-sort'

/** The tree also lists the unchanged files of the map. */
export const showPassThrough = flag('quillmap-tree-pass', false)

let flow: boolean | undefined

/** The files of a folder are sorted in review order, and not by name. */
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
