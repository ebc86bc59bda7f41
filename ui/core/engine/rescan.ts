import { engineUrl } from '../../../common/engine-api.ts'
import { folderName } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { postJson } from './requests.ts'

/** Starts a new scan of a project. The `atlas` event reports its end. */
export async function rescan(repoPath: string): Promise<void> {
  const { error } = await postJson(engineUrl('POST /api/rescan'), { repo: repoPath })
  toast(error ?? `Rescanning ${folderName(repoPath)}`)
}
