import { dirname } from 'node:path/posix'
import { groupBy } from '../../../../common/group-by.ts'
import { keeping } from '../../../../common/once.ts'
import { callsIn, localCalls, reachOf } from '../../../analysis/calls/links.ts'
import { readNames } from '../../../analysis/calls/names.ts'
import { Findings } from '../../../analysis/reading/findings.ts'
import { type Declared, type FileList, type FunctionRef, quoted } from '../../../packs/contract.ts'
import { functionsOf, LANGUAGES, languageOf } from '../../../packs/registry.ts'
import { memberName } from '../../../packs/shared/member-name.ts'

export interface MeantFunctions {
  /** Returns the functions that a piece of a file's code calls, except for ambiguous ones. */
  calledBy(path: string, piece: string, line?: number): FunctionRef[]
}

/** Resolves calls in a worktree in the same way as the analysis. `textOf` returns the text of a file. */
export function meantFunctions(worktree: string, files: FileList, textOf: (path: string) => string): MeantFunctions {
  const readings = new Map<unknown, Map<string, unknown>>()
  const known = <T>(path: string, read: (text: string, path: string) => T): T => {
    const found = readings.get(read) ?? new Map<string, unknown>()
    readings.set(read, found)
    if (!found.has(path)) found.set(path, read(textOf(path), path))
    return found.get(path) as T
  }
  const functionsAt = (path: string): Declared[] => known(path, functionsOf)

  const packages = groupBy(
    [...files].filter((file) => languageOf(file).sharesFolder),
    dirname,
  )
  const modules = [...files].filter((file) => /(?:^|\/)go\.mod$/.test(file))
  /** Returns only the files of packages that a folder can refer to, since all listed files are read. */
  const near = keeping((folder): FileList => {
    const own = packages.get(folder) ?? []
    const imports = new Set(own.flatMap((file) => languageOf(file).imports(textOf(file))))
    const imported = [...packages].filter(([other]) => [...imports].some((path) => `/${path}`.endsWith(`/${other}`)))
    return new Set([...modules, ...own, ...imported.flatMap(([, found]) => found)])
  })

  const reachFrom = keeping((path) => {
    const among = languageOf(path).sharesFolder ? near(dirname(path)) : files
    const run = { known, textOf, workingFiles: among, reviewed: [], reviewedAt: new Map(), findings: new Findings() }
    const names = readNames({ ...run, see() {} })
    return reachOf(path, textOf(path), among, null, { ...names, isChanged: () => true })
  })

  return {
    calledBy(path, piece, line) {
      // Another repository may have been read in the meantime.
      for (const { prepare } of LANGUAGES) prepare?.(worktree)
      const reach = reachFrom(path)
      const own = localCalls(functionsAt(path), piece, reach).map((fn) => ({ file: path, fn }))
      return sureOnes([...own, ...callsIn(reach, piece, line)], piece)
    },
  }
}

/** Of functions with the same name, keeps only the one whose type the call names, if any. */
function sureOnes(found: readonly FunctionRef[], piece: string): FunctionRef[] {
  return [...groupBy(found, ({ fn }) => memberName(fn))].flatMap(([name, alike]) => {
    if (alike.length === 1) return alike
    const owners = new Set(
      Array.from(piece.matchAll(new RegExp(`(\\w+)\\.${quoted(name)}\\(`, 'g')), ([, owner = '']) =>
        owner.toLowerCase(),
      ),
    )
    const named = alike.filter(({ fn }) => owners.has(fn.slice(0, -name.length - 1).toLowerCase()))
    return named.length === 1 ? named : []
  })
}
