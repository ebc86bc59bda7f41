import { changeOpen, currentChange } from '../../../core/change/changes.ts'
import { shortcutKeys } from '../../../core/shortcuts.ts'
import { archivedChanges, exportedPage } from '../../../core/state/state.ts'
import { fileName } from '../../../kit/pieces/text.ts'
import { copyText } from '../../../kit/toast.ts'
import { selectedFile } from '../../../review/model/selection.ts'
import { copyFilePath, refreshChange, requestOpenInEditor } from '../../../shell/header/change-actions.ts'
import { archiveChanges, restoreChanges } from '../../../shell/open/bookkeeping.ts'
import type { Command } from './command.ts'

export function changeCommands(): Command[] {
  const change = currentChange()
  const open = changeOpen()
  const live = !exportedPage
  const file = selectedFile()
  const isArchived = change !== undefined && archivedChanges.has(change.id)
  return [
    {
      id: 'editor',
      label: file ? `Open ${fileName(file)} in editor` : 'Open the worktree in editor',
      key: shortcutKeys('editor'),
      when: open && live,
      run: requestOpenInEditor,
    },
    {
      id: 'openPr',
      label: `Open PR #${change?.pr?.number} on GitHub`,
      when: Boolean(change?.pr),
      run: () => void window.open(change!.pr!.url, '_blank', 'noopener,noreferrer'),
    },
    {
      id: 'copyBranch',
      label: 'Copy branch name',
      when: change !== undefined,
      run: () => void copyText(change!.branch, 'Branch name copied'),
    },
    {
      id: 'copyPath',
      label: 'Copy file path',
      key: shortcutKeys('copyPath'),
      when: file !== undefined,
      run: copyFilePath,
    },
    {
      id: 'refresh',
      label: 'Refresh this change',
      key: shortcutKeys('refresh'),
      when: open && live,
      run: refreshChange,
    },
    {
      id: 'archive',
      label: isArchived ? 'Restore this change' : 'Archive this change',
      when: change !== undefined && !change.review && live,
      run: () => (isArchived ? restoreChanges : archiveChanges)([change!.id]),
    },
  ]
}
