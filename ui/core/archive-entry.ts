import type { ArchiveEntry, WorkItem } from '../../common/records/work.ts'

/** Changes with every edit and commit of a change; none before its first analysis. */
export function workSignature({ summary, ahead }: Pick<WorkItem, 'summary' | 'ahead'>): string | undefined {
  return summary ? [summary.filesChanged, summary.linesAdded, summary.linesRemoved, ahead || 0].join('|') : undefined
}

/** A change as it stands now, for when the person puts it away. */
export function archiveEntry({ branch, workKey, ...change }: WorkItem): ArchiveEntry {
  const key = workKey ? { key: workKey } : {}
  return { at: Date.now(), sig: workSignature(change) ?? null, branch, ...key }
}
