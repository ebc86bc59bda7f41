import { resolve } from 'node:path'
import { saveDiagnostics } from '../../account/diagnostics.ts'
import { appInfo } from '../../account/usage/app-info.ts'
import type { Args } from '../arguments/args.ts'

export function diagnostics({ rest: [folder = '.'] }: Args): void {
  console.log(saveDiagnostics(resolve(folder), { quillo: appInfo().version, node: process.version }))
}
