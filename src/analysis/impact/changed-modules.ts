import { groupBy } from '../../../common/group-by.ts'
import { keeping, once, oncePer } from '../../../common/once.ts'
import { textsAt } from '../../git/files/texts-at.ts'
import { workingReader } from '../../git/files/working-files.ts'
import { functionsOf, languageOf } from '../../packs/registry.ts'
import { fileListOf } from '../../packs/shared/file-lists.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { DATA } from '../../packs/shared/project.ts'
import { withLiterals } from '../calls/constants.ts'
import type { Gone } from '../calls/name-sources.ts'
import { renamedBy } from '../calls/refactored.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { bodiesOf } from '../text/bodies.ts'
import { textBefore } from '../text/docstrings.ts'
import { codeWithoutForm } from '../text/edits.ts'
import { type ChangedSymbols, changedSymbols } from './changed-symbols.ts'
import { packageOf } from './module-names.ts'

/** A changed file, at a path where other files may look for it. A moved file has an additional one for its old path. */
export interface ChangedModule {
  file: ChangedFile
  path: string
  /** The text at the base. */
  before: string
  symbols: ChangedSymbols
}

/** Returns the changed files that other files may have used before the change. */
export function changedModules(run: Run, isGenerated: (path: string) => boolean): ChangedModule[] {
  const files = run.reviewed.filter(
    ({ path, layer, status }) =>
      layer !== 'schema' && layer !== 'migration' && status !== 'added' && !isGenerated(path),
  )
  const texts = textsAt(run.repo, run.commit, files.map(oldPathOf))
  const declared = once(() => declaredByPackage(run))
  const changedIn = groupBy(files, ({ path }) => packageOf(path))
  const oldCode = keeping((folder) =>
    codeWithoutForm(changedIn.get(folder)?.flatMap((file) => texts.get(oldPathOf(file))?.split('\n') ?? []) ?? []),
  )
  const seePackage = run.findings.source('changed files of a package', (folder) =>
    [run.commit, ...(changedIn.get(folder) ?? []).map(oldPathOf), ...(declared().get(folder) ?? [])].join('\0'),
  )
  /** Returns names that were only moved within their package, because their users still find them. */
  const movedNames = (path: string, file: ChangedFile, before: string): readonly string[] => {
    const folder = packageOf(path)
    if (folder === undefined) return []
    return run.findings.keep(`moved names of ${file.path} ${path}`, () => {
      run.seeChange(file.path)
      seePackage(folder)
      const isMovedHere = movedTo(file, path, before, oldCode)
      const names = declared().get(folder)
      return [...symbolsAt(run, path, file, before)].flatMap(([name, { why }]) =>
        (why === 'removed' ? names?.has(name) : why === 'changed' && isMovedHere(name)) ? name : [],
      )
    })
  }
  return files.flatMap((file) => {
    const oldPath = oldPathOf(file)
    const before = texts.get(oldPath) ?? ''
    return [...new Set([oldPath, file.path])].map((path) => {
      const symbols = symbolsAt(run, path, file, before)
      const moved = movedNames(path, file, before)
      return {
        file,
        path,
        before,
        symbols: moved.length > 0 ? symbolsWithout(symbols)(moved.join()) : symbols,
      }
    })
  })
}

const oldPathOf = ({ status, oldPath, path }: ChangedFile) => (status === 'renamed' && oldPath) || path

const NO_SYMBOLS: ChangedSymbols = new Map()

/** Returns the changed names of a file, as seen by files that import it from this path. */
function symbolsAt(run: Run, path: string, file: ChangedFile, before: string): ChangedSymbols {
  if (DATA.test(file.path)) return NO_SYMBOLS
  const isThere = run.workingFiles.has(path)
  return run.findings.keep(`symbols ${file.path} ${isThere} ${path}`, () => {
    run.seeChange(file.path)
    if (!isThere) return changedSymbols({ path, content: '', hunks: [] }, before)
    const inlined = withLiterals(run, file)
    const earlier = inlined === file ? before : textBefore(inlined.content, inlined.hunks)
    return changedSymbols(inlined, earlier, renamedBy(run)())
  })
}

/** Leaves out some names. Equal names lead to the same object, because findings depend on it. */
const symbolsWithout = oncePer((symbols: ChangedSymbols) =>
  keeping((names): ChangedSymbols => {
    const moved = new Set(names.split(','))
    return new Map([...symbols].filter(([name]) => !moved.has(name)))
  }),
)

/** Returns a function that checks whether a name is new in a file, but its package had the same code before. */
function movedTo(
  { content }: ChangedFile,
  path: string,
  before: string,
  oldCode: (folder: string) => string,
): (name: string) => boolean {
  const folder = packageOf(path)
  if (folder === undefined) return () => false
  const earlier = once(() => new Set(declaredNames(path, before).map(memberName)))
  const lines = once(() => content.split('\n'))
  const bodies = once(() =>
    bodiesOf(lines(), [...functionsOf(content, path), ...languageOf(path).declarations(content)]),
  )
  return (name) => {
    if (earlier().has(name)) return false
    const found = bodies().filter((each) => memberName(each.name) === name)
    const code = found.map(({ line, end }) => codeWithoutForm(lines().slice(line - 1, end - 1)))
    return code.length > 0 && code.every((each) => oldCode(folder).includes(each))
  }
}

/** By package: the names that its changed files now declare. */
function declaredByPackage({ reviewed, known }: Run): Map<string | undefined, Set<string>> {
  const declared = new Map<string | undefined, Set<string>>()
  for (const { path } of reviewed) {
    const folder = packageOf(path)
    if (folder === undefined) continue
    const names = declared.get(folder) ?? new Set()
    declared.set(folder, names)
    for (const name of known(path, declaredIn)) names.add(memberName(name))
  }
  return declared
}

const declaredNames = (path: string, text: string): string[] =>
  [...functionsOf(text, path), ...languageOf(path).declarations(text)].map(({ name }) => name)

const declaredIn = (text: string, path: string) => declaredNames(path, text)

/** Returns the removed paths and names that other files may still refer to. */
export function goneFrom({ repo, workingFiles }: Run, modules: readonly ChangedModule[]): Gone {
  const paths = [...new Set(modules.map(({ path }) => path))].filter((path) => !workingFiles.has(path))
  return {
    filesWithGone: paths.length > 0 ? fileListOf([...workingFiles, ...paths], workingReader(repo)) : workingFiles,
    names: new Map(modules.map((module) => [module.path, goneNames(module, workingFiles.has(module.path))])),
  }
}

function goneNames({ file, path, before, symbols }: ChangedModule, isThere: boolean): Set<string> {
  if (packageOf(path) === undefined)
    return new Set([...symbols].flatMap(([name, { why }]) => (why === 'removed' ? name : [])))
  // In packages, methods are identified with their types, which `symbols` doesn't contain.
  const now = new Set(isThere ? declaredNames(path, file.content) : [])
  return new Set(declaredNames(path, before).filter((name) => !now.has(name)))
}
