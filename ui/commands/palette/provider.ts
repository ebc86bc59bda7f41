import { inChosenProject, isLeftAside, visibleChanges, workingAgent } from '../../core/change/changes.ts'
import { archivedChanges, pageState } from '../../core/state/state.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'
import { takeFocus } from '../../review/pane/focus.ts'
import { recentItems, rememberRecent } from '../../shell/open/recent-items.ts'
import { type PaletteCommand, paletteCommands } from './commands.ts'
import type { PaletteItem, PaletteProvider } from './item.ts'
import { changeItem, fileItems, symbolItems } from './items.ts'

const USES = 'quillmap-cmd-use'
const GROUP_ROWS = 5

/** How often each command was run from the palette, by command id. */
let commandUses: Record<string, number> | undefined

export const paletteProvider: PaletteProvider = {
  items(scope, query) {
    const has = (one: typeof scope) => scope === 'all' || scope === one
    return [
      ...(has('change') ? changesFor(scope === 'change' && query.toLowerCase().includes('archived')) : []),
      ...(has('file') ? fileItems() : []),
      ...(has('symbol') ? symbolItems() : []),
      ...(has('command') ? commandItems() : []),
    ]
  },
  groups() {
    const commands = commandItems()
    return [
      { label: 'Recent', items: recentOnes() },
      { label: 'Needing you', items: needingYou() },
      { label: 'Commands', items: commands.sort((a, b) => usesOf(b) - usesOf(a)).slice(0, GROUP_ROWS) },
    ]
  },
  recent: recentItems,
  onRun({ id, type }) {
    if (type === 'command') return
    rememberRecent(id)
    takeFocus()
  },
}

/** `all` includes archived changes and those that aren't loaded. */
function changesFor(all: boolean): PaletteItem[] {
  return pageState.changes
    .filter((change) => inChosenProject(change) && (all || !(isLeftAside(change) || archivedChanges.has(change.id))))
    .map(changeItem)
}

function recentOnes(): PaletteItem[] {
  const wanted = new Set(recentItems())
  const found = new Map<string, PaletteItem>()
  const changedFiles = fileItems().filter((item) => !item.dim)
  for (const items of [changesFor(true), changedFiles, symbolItems()]) {
    for (const item of items) if (wanted.has(item.id)) found.set(item.id, item)
  }
  return [...wanted].flatMap((id) => found.get(id) ?? []).slice(0, GROUP_ROWS)
}

/** Returns changes with agents, those with idle agents first. */
function needingYou(): PaletteItem[] {
  const changes = visibleChanges().filter((change) => change.agents.length > 0)
  const isWorking = (change: (typeof changes)[number]) => Number(workingAgent(change) !== undefined)
  return changes
    .sort((a, b) => isWorking(a) - isWorking(b))
    .slice(0, GROUP_ROWS)
    .map(changeItem)
}

function commandItems(): PaletteItem[] {
  return paletteCommands().map(commandItem)
}

function commandItem({ id, label, group, key, keywords, run }: PaletteCommand): PaletteItem {
  return {
    id: `x:${id}`,
    type: 'command',
    glyph: '>',
    primary: label,
    secondary: group,
    ...(key && { key }),
    ...(keywords && { keywords }),
    run() {
      const uses = knownUses()
      uses[id] = (uses[id] ?? 0) + 1
      writeJson(USES, uses)
      run()
    },
  }
}

function knownUses(): Record<string, number> {
  commandUses ??= readJson<Record<string, number>>(USES, {})
  return commandUses
}

const usesOf = ({ id }: PaletteItem) => knownUses()[id.slice(2)] ?? 0
