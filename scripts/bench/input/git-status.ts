import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** Runs `git status` in these folders, four at a time. */
export async function statusOf(folders: readonly string[]): Promise<void> {
  const left = [...folders]
  const next = async (): Promise<void> => {
    const folder = left.pop()
    if (!folder) return
    await promisify(execFile)('git', ['status', '--porcelain', '--untracked-files=all'], { cwd: folder })
    return next()
  }
  await Promise.all([next(), next(), next(), next()])
}
