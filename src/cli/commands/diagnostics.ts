import { resolve } from 'node:path'
import { REPORT_NAME, saveDiagnostics } from '../../account/diagnostics.ts'
import { appInfo } from '../../account/usage/app-info.ts'
import { ignoreInGit } from '../../git/worktree/own-folder.ts'
import type { Args } from '../arguments/args.ts'

export function diagnostics({ rest: [folder] }: Args): void {
  console.log(saveDiagnostics(resolve(folder ?? '.'), { quillo: appInfo().version, node: process.version }))
  if (!folder) ignoreInGit('.', `${REPORT_NAME}*.txt`)
}
