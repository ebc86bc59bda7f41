import { dirname, join } from 'node:path/posix'
import { GENERATORS } from '../../packs/registry.ts'
import { isWritten } from '../../packs/shared/project.ts'
import { isSource } from '../text/source-files.ts'
import type { Run } from './run.ts'

/** Returns a function that recognizes generated files, by the configuration of the generator or their header. */
export function generatedOutputs(run: Pick<Run, 'workingFiles' | 'textOf' | 'known'>): (path: string) => boolean {
  const outputs = new Set<string>()
  for (const config of run.workingFiles)
    for (const generator of GENERATORS)
      if (generator.configs.test(config))
        for (const output of generator.outputs(run.textOf(config)))
          outputs.add(join(dirname(config), output).replace(/\/$/, ''))
  // An output may be a folder. The top folder would make all files count as generated.
  outputs.delete('.')
  return (path) => {
    if (isSource(path) && run.known(path, isWritten)) return true
    for (let at = path; outputs.size > 0 && at !== '.' && at !== '/'; at = dirname(at)) if (outputs.has(at)) return true
    return false
  }
}
