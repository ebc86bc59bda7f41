import type { AgentRule } from '../../../common/records/atlas.ts'

/** The files that may contain rules for agents. */
export const RULE_FILES =
  /^(AGENTS\.md|CLAUDE\.md|\.cursorrules|\.github\/copilot-instructions\.md|\.cursor\/rules\/.+\.mdc?|docs\/(conventions|architecture)\.md|CONTRIBUTING\.md)$|(^|\/)AGENTS\.md$/i

const FENCE = /^```\s*(\w*)/
const HEADING = /^#{1,4}\s+(.+)/
const ITEM = /^\s*(?:[-*+]|\d+\.)\s+(.{8,})$/

/** Returns the rules in the rule files among the paths, and the unchecked JSON of their `quillmap` blocks. */
export function rulesOf(
  paths: readonly string[],
  read: (path: string) => string,
): { rules: AgentRule[]; blocks: unknown[] } {
  const files = paths.filter((path) => RULE_FILES.test(path)).map((path) => rulesIn(path, read(path)))
  return { rules: files.flatMap(({ rules }) => rules), blocks: files.flatMap(({ blocks }) => blocks) }
}

function rulesIn(file: string, text: string): { rules: AgentRule[]; blocks: unknown[] } {
  const rules: AgentRule[] = []
  const blocks: unknown[] = []
  let section = ''
  let fence: { kind: string; lines: string[] } | undefined
  for (const [index, line] of text.split(/\r?\n/).entries()) {
    const opened = FENCE.exec(line)
    if (opened && fence) {
      if (fence.kind === 'quillmap') blocks.push(...blockIn(fence.lines.join('\n')))
      fence = undefined
    } else if (opened) fence = { kind: opened[1] ?? '', lines: [] }
    else if (fence) fence.lines.push(line)
    else {
      const heading = HEADING.exec(line)?.[1]
      const item = heading ? undefined : ITEM.exec(line)?.[1]
      if (heading) section = heading.trim()
      if (item) rules.push({ file, line: index + 1, section, text: item.trim() })
    }
  }
  return { rules, blocks }
}

function blockIn(json: string): unknown[] {
  try {
    return [JSON.parse(json)]
  } catch {
    return []
  }
}
