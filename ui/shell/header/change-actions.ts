import { engineUrl } from '../../../common/engine-api.ts'
import { currentRepo } from '../../core/change/changes.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { type PostReply, postJson } from '../../core/engine/requests.ts'
import { analysisCache, pageState } from '../../core/state/state.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { selectedFile } from '../../review/model/selection.ts'
import { loadCurrentView } from '../open/view.ts'

export function refreshChange(): void {
  const { openId } = pageState
  if (openId === null || openId === 'atlas') return
  analysisCache.delete(openId)
  void loadCurrentView('refreshed')
}

/** Opens the selected file in the user's editor, or the worktree if no file is selected. */
export function requestOpenInEditor(): void {
  openInEditor(selectedFile() ?? '')
}

export function openInEditor(file: string): void {
  void openWith(postJson(engineUrl('POST /api/open', openChange()), { file }))
}

export function openRepoInEditor(): void {
  void openWith(postJson(engineUrl('POST /api/open-repo'), { repo: currentRepo()! }))
}

async function openWith(asked: Promise<PostReply<{ editor: string }>>): Promise<void> {
  const { error, editor } = await asked
  toast(error ?? `Opened in ${editor}`)
}

export function copyFilePath(): void {
  const file = selectedFile()
  if (file) void copyText(file, 'Path copied')
}
