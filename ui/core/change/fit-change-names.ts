import { fitName, fitNames } from '../../kit/fit-names.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { perAnalysis } from '../state/per-analysis.ts'
import { pageState } from '../state/state.ts'
import { shortPath, unique } from './change-words.ts'

/** All names that the list and the map show next to each other. */
const allNames = perAnalysis(({ files, nodes }) =>
  unique([
    ...files.map(({ path }) => fileName(path)),
    ...nodes.map((node) => (node.type === 'file' ? shortPath(node.file) : node.label)),
  ]),
)

const among = () => (pageState.analysis ? allNames(pageState.analysis) : [])

/** Shortens file names to fit their elements, but keeps them distinguishable. */
export function fitChangeNames(containers: Element | readonly Element[]): void {
  fitNames(containers, { among: among() })
}

/** The same for the label of a map node. */
export function fitLabel(label: string, width: number, font: string): string {
  return fitName(label, width, font, { among: among(), hideCodeExt: true })
}
