import type { ArchiveEntry, WorkItem } from '../../common/records/work.ts'

/**
 * Returns the change's numbers of files, lines and commits as a text, to detect later work. Undefined before the first
 * analysis.
 */
export function workSignature({ summary, ahead }: Pick<WorkItem, 'summary' | 'ahead'>): string | undefined {
  return summary ? [summary.filesChanged, summary.linesAdded, summary.linesRemoved, ahead || 0].join('|') : undefined
}

export function archiveEntry({ branch, workKey, ...change }: WorkItem): ArchiveEntry {
  const key = workKey ? { key: workKey } : {}
  return { at: Date.now(), sig: workSignature(change) ?? null, branch, ...key }
}
