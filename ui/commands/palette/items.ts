import type { MapNode } from '../../../common/records/map.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { shortPath } from '../../core/change/change-words.ts'
import { askingAgent, changeOpen, changeTitle, workingAgent } from '../../core/change/changes.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { renderAll } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { icons, kindGlyph } from '../../kit/pieces/icons.ts'
import { nodeKind, sinkLabels } from '../../kit/pieces/vocabulary.ts'
import { openFileAt, setSelectionPath } from '../../review/model/selection.ts'
import { defaultTab } from '../../review/model/tabs.ts'
import { showTable } from '../../shell/codebase/start.ts'
import { openInEditor } from '../../shell/header/change-actions.ts'
import { openChange } from '../../shell/open/open-change.ts'
import type { PaletteItem } from './item.ts'

export function changeItem(change: WorkItem): PaletteItem {
  const { id, agents, branch, pr } = change
  return {
    id: `c:${id}`,
    type: 'change',
    glyph: agents.length > 0 ? '●' : '○',
    primary: changeTitle(change),
    secondary: pr ? `#${pr.number} · ${branch}` : branch,
    keywords: branch,
    word: changeWord(change),
    run: () => openChange(id),
  }
}

function changeWord(change: WorkItem): string {
  const { agents, pr, review } = change
  if (review) return 'review'
  if (workingAgent(change) && !askingAgent(change)) return 'working'
  if (agents.length > 0) return 'waiting'
  return pr ? pr.state.toLowerCase() : 'change'
}

/** Returns the files of the open change, then the unchanged ones on its map. */
export function fileItems(): PaletteItem[] {
  return changeOpen() ? itemsOf(pageState.analysis!).files : []
}

/** Returns the entry points and effects on the open change's map, then the codebase's other tables. */
export function symbolItems(): PaletteItem[] {
  const symbols = changeOpen() ? itemsOf(pageState.analysis!).symbols : []
  const known = new Set(symbols.map((item) => item.primary))
  const tables = pageState.atlas?.tables.filter(({ name }) => !known.has(name)) ?? []
  return [...symbols, ...tables.map(({ name }) => tableItem(name))]
}

interface ChangeItems {
  files: PaletteItem[]
  symbols: PaletteItem[]
}

/** Cached, since the palette needs the items on every key press. */
const itemsOf = perAnalysis(({ files, nodes }): ChangeItems => {
  const unchanged = nodes.filter((node) => node.type === 'file').filter((node) => node.status === 'context')
  return {
    files: [...files.map(({ path }) => fileItem(path, false)), ...unchanged.map(({ file }) => fileItem(file, true))],
    symbols: nodes.filter((node) => node.type !== 'file').map(nodeItem),
  }
})

function fileItem(path: string, unchanged: boolean): PaletteItem {
  return {
    id: `f:${pageState.openId}:${path}`,
    type: 'file',
    glyph: icons.file,
    primary: shortPath(path),
    secondary: path.slice(0, Math.max(0, path.lastIndexOf('/'))),
    keywords: path,
    hasAlt: !exportedPage,
    ...(unchanged && { word: 'unchanged', dim: true }),
    run(alt) {
      if (alt && !exportedPage) openInEditor(path)
      else openFileAt(path, undefined, { compose: false })
    },
  }
}

function nodeItem(node: MapNode): PaletteItem {
  return {
    id: `s:${pageState.openId}:${node.id}`,
    type: 'symbol',
    glyph: kindGlyph(nodeKind(node)),
    primary: node.label,
    secondary: nodeWords(node),
    run() {
      setSelectionPath([node.id])
      pageState.tab = defaultTab(node, pageState.analysis!)
      renderAll()
    },
  }
}

function nodeWords(node: MapNode): string {
  if (node.type === 'entry') return `${node.root} · ${node.status === 'added' ? 'new' : 'changed'}`
  return (node.type === 'sink' && sinkLabels[node.sinkKind]) || 'Effect'
}

function tableItem(name: string): PaletteItem {
  return {
    id: `t:${name}`,
    type: 'symbol',
    glyph: icons.database,
    primary: name,
    secondary: 'Table',
    word: 'in codebase',
    dim: true,
    run: () => showTable(name),
  }
}
