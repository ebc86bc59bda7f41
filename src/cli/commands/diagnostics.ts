import { resolve } from 'node:path'
import { saveDiagnostics } from '../../account/diagnostics.ts'
import { appInfo } from '../../account/usage/app-info.ts'
import type { Args } from '../arguments/args.ts'

/** Saves recent logs in a file that can be sent to the makers. */
export function diagnostics({ rest: [folder = '.'] }: Args): void {
  console.log(saveDiagnostics(resolve(folder), { quillo: appInfo().version, node: process.version }))
}
