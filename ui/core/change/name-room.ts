import { fitName, fitNames } from '../../kit/fit-names.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { perAnalysis } from '../state/per-analysis.ts'
import { pageState } from '../state/state.ts'
import { shortPath, unique } from './change-words.ts'

/** What the files and boxes of a change are called: the list and the map show them side by side. */
const allNames = perAnalysis(({ files, nodes }) =>
  unique([
    ...files.map(({ path }) => fileName(path)),
    ...nodes.map((node) => (node.type === 'file' ? shortPath(node.file) : node.label)),
  ]),
)

const among = () => (pageState.A ? allNames(pageState.A) : [])

/** Cuts the names in elements of the page so that they fit, and can still be told from the change's others. */
export function fitChangeNames(containers: Element | readonly Element[]): void {
  fitNames(containers, { among: among() })
}

/** The same for a box of the map. */
export function fitLabel(label: string, width: number, font: string): string {
  return fitName(label, width, font, { among: among(), hideCodeExt: true })
}
