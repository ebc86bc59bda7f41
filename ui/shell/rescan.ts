import { postJson } from '../core/requests.ts'
import { toast } from '../kit/toast.ts'

/** Has the engine read a project's code again. Its `atlas` event tells when that is done. */
export async function rescan(repoPath: string): Promise<void> {
  const { error } = await postJson('/api/rescan', { repo: repoPath })
  toast(error ?? `Rescanning ${folderName(repoPath)}`)
}

/** A project goes by the name of its folder. */
export function folderName(path: string): string {
  return path.split(/[\\/]/).filter(Boolean).at(-1) ?? ''
}
