import { folderName } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { postJson } from './requests.ts'

/** Has the engine read a project's code again, and tells the person what came of that. Its `atlas` event tells when it is done. */
export async function rescan(repoPath: string): Promise<void> {
  const { error } = await postJson('/api/rescan', { repo: repoPath })
  toast(error ?? `Rescanning ${folderName(repoPath)}`)
}
