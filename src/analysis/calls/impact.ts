import { basename, dirname, extname, join } from 'node:path/posix'
import type { Impact, ImpactedFile, ImpactUse } from '../../../common/records/findings.ts'
import { textsAt } from '../../git/files/texts-at.ts'
import { workingReader } from '../../git/files/working-files.ts'
import { functionsOf, GENERATORS, languageOf } from '../../packs/registry.ts'
import { fileListOf } from '../../packs/shared/file-lists.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { isWritten } from '../../packs/shared/project.ts'
import { addNode, fileId, fileLabel } from '../reading/map.ts'
import { layerOf } from '../reading/roles.ts'
import { type ChangedFile, isEmpty, type Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { quoteLine } from '../text/lines.ts'
import { isSource, READER_GLOBS } from '../text/source-files.ts'
import { type ChangedSymbol, type ChangedSymbols, changedSymbols } from './changed-symbols.ts'
import { handedOver } from './handed-over.ts'
import { withoutImports } from './import-lines.ts'
import { type Gone, namesIn } from './names.ts'
import { isMisfit } from './parameters.ts'
import { takenFrom, type Use } from './uses.ts'

const SHORTEST_NAME = 3
const MOST_CANDIDATES = 2000
const MOST_NAMES = 200
const MOST_DRAWN = 16
const MOST_USES = 12
const MOST_USES_OF_NAME = 3

/** Tells the paths that code generators write, by their configuration or by what the files say of themselves. */
export function generatedOutputs(run: Pick<Run, 'workingFiles' | 'textOf' | 'known'>): (path: string) => boolean {
  const outputs = new Set<string>()
  for (const config of run.workingFiles)
    for (const generator of GENERATORS)
      if (generator.configs.test(config))
        for (const output of generator.outputs(run.textOf(config)))
          outputs.add(join(dirname(config), output).replace(/\/$/, ''))
  // An output may be a folder. One at the top would make everything generated.
  outputs.delete('.')
  return (path) => {
    if (isSource(path) && run.known(path, isWritten)) return true
    for (let at = path; outputs.size > 0 && at !== '.' && at !== '/'; at = dirname(at)) if (outputs.has(at)) return true
    return false
  }
}

/** A changed file where others look for it: one that moved is also missing from its old place. */
interface ChangedModule {
  file: ChangedFile
  path: string
  before: string
  symbols: ChangedSymbols
}

/** The unchanged files that use a changed one, those that may break first; draws some of them. */
export function findImpacted(run: Run, isGenerated: (path: string) => boolean): ImpactedFile[] {
  const modules = changedModules(run, isGenerated)
  if (modules.length === 0) return []
  const gone = goneFrom(run, modules)
  const byPath = new Map(modules.map((module) => [module.path, module]))
  const names = modules.flatMap(({ symbols }) => [...symbols.keys()].filter((name) => name.length >= SHORTEST_NAME))
  const { linksOf, usesIn } = takenFrom(run, new Set(names), gone)
  const changed = new Set(run.files.map(({ path }) => path))
  const impacted: ImpactedFile[] = []
  const add = (path: string, { file }: ChangedModule, impact: Impact) =>
    impacted.push({ file: path, uses: file.path, layer: layerOf(run, path), impact })

  const importers = new Map<string, readonly ChangedModule[]>()
  for (const path of candidates(run, modules).filter(isSource)) {
    const imported = linksOf(path).flatMap((target) => byPath.get(target) ?? [])
    if (imported.length === 0) continue
    importers.set(path, imported)
    if (changed.has(path) || run.known(path, isEmpty)) continue
    const uses = usesIn(path)
    for (const module of imported) add(path, module, impactOf(run, path, module, uses))
  }
  // Some files know a changed one only through others that pass its names on.
  const passedOn = new Set([...importers].flatMap(([path, imported]) => (passesOn(run, path) ? imported : [])))
  for (const path of mentioning(run, [...passedOn]).filter(isSource)) {
    if (changed.has(path)) continue
    const uses = usesIn(path)
    for (const module of passedOn) {
      const isKnown = importers.get(path)?.includes(module) || !uses.some(({ file }) => file === module.path)
      if (!isKnown) add(path, module, impactOf(run, path, module, uses))
    }
  }
  const sorted = impacted.sort(byKind)
  draw(run, sorted)
  return sorted
}

function changedModules(run: Run, isGenerated: (path: string) => boolean): ChangedModule[] {
  const files = run.reviewed.filter(
    ({ path, layer, status }) =>
      layer !== 'schema' && layer !== 'migration' && status !== 'added' && !isGenerated(path),
  )
  const oldPathOf = ({ status, oldPath, path }: ChangedFile) => (status === 'renamed' && oldPath) || path
  const texts = textsAt(run.repo, run.commit, files.map(oldPathOf))
  const shared = sharedNames(run)
  return files.flatMap((file) => {
    const oldPath = oldPathOf(file)
    const before = texts.get(oldPath) ?? ''
    return [...new Set([oldPath, file.path])].map((path) => {
      const isThere = run.workingFiles.has(path)
      const symbols = new Map(
        run.findings.keep(`symbols ${file.path} ${isThere} ${path}`, () => {
          run.seeChange(file.path)
          return isThere ? changedSymbols(file, before, file.content) : changedSymbols({ path, hunks: [] }, before, '')
        }),
      )
      // What only moved to another file of its package is still there for those who use it.
      for (const [name, { why }] of symbols)
        if (why === 'removed' && shared.get(packageOf(path))?.has(name)) symbols.delete(name)
      return { file, path, before, symbols }
    })
  })
}

/** The folder whose files share their names, in languages that import folders. */
const packageOf = (path: string): string | undefined => (languageOf(path).links ? dirname(path) : undefined)

/** By package, the names that its changed files declare now. */
function sharedNames({ reviewed }: Run): Map<string | undefined, Set<string>> {
  const shared = new Map<string | undefined, Set<string>>()
  for (const { path, content } of reviewed) {
    const folder = packageOf(path)
    if (folder === undefined) continue
    const names = shared.get(folder) ?? new Set()
    shared.set(folder, names)
    for (const name of declaredNames(path, content)) names.add(memberName(name))
  }
  return shared
}

const declaredNames = (path: string, text: string): string[] =>
  [...functionsOf(text, path), ...languageOf(path).declarations(text)].map(({ name }) => name)

function goneFrom({ repo, workingFiles }: Run, modules: readonly ChangedModule[]): Gone {
  const paths = [...new Set(modules.map(({ path }) => path))].filter((path) => !workingFiles.has(path))
  const names = modules.map(({ file, path, before, symbols }): [string, Set<string>] => {
    if (packageOf(path) === undefined)
      return [path, new Set([...symbols].flatMap(([name, { why }]) => (why === 'removed' ? name : [])))]
    // A package's methods go by their types.
    const now = new Set(workingFiles.has(path) ? declaredNames(path, file.content) : [])
    return [path, new Set(declaredNames(path, before).filter((name) => !now.has(name)))]
  })
  return {
    files: paths.length > 0 ? fileListOf([...workingFiles, ...paths], workingReader(repo)) : workingFiles,
    names: new Map(names),
  }
}

/** The files that hold a name by which a changed module may be imported, or called within its package. */
function candidates(run: Run, modules: readonly ChangedModule[]): string[] {
  const names = modules.flatMap(({ path, symbols }) => {
    const called = packageOf(path) === undefined ? [] : [basename(dirname(path)), ...symbols.keys()]
    return [importName(path), ...called]
  })
  const patterns = [...new Set(names)].filter((name) => name.length >= SHORTEST_NAME && name !== 'index')
  return mayHold(run, { patterns, as: 'text', globs: READER_GLOBS }, MOST_CANDIDATES)
}

/** What an import calls a file: its own name, or that of its folder when it stands for that. */
function importName(path: string): string {
  const name = basename(path, extname(path))
  if (name !== 'index' && name !== '__init__') return name
  return (
    dirname(path)
      .split('/')
      .findLast((folder) => !/^(?:src|lib|dist|\.)$/.test(folder)) ?? ''
  )
}

/** Whether others get names of other files from a file. */
const passesOn = ({ known }: Run, path: string): boolean =>
  basename(path) === '__init__.py' || known(path, namesIn).given.some(({ from }) => from)

/** The files that hold a name of these modules, the names that break them first. */
function mentioning(run: Run, modules: readonly ChangedModule[]): string[] {
  const names = modules.flatMap(({ symbols }) => [...symbols])
  const patterns = names
    .filter(([name]) => name.length >= SHORTEST_NAME)
    .sort(([, a], [, b]) => Number(a.why === 'changed') - Number(b.why === 'changed'))
    .map(([name]) => name)
  return mayHold(
    run,
    { patterns: [...new Set(patterns)].slice(0, MOST_NAMES), as: 'words', globs: READER_GLOBS },
    MOST_CANDIDATES,
  )
}

/** Whether a use is a call that no longer suits a function: who only hands it on leaves the calls to others. */
function isBroken(run: Run, path: string, { line, as }: Use, { misfits = [] }: ChangedSymbol): boolean {
  const call = handedOver(run.textOf(path).split('\n'), line, as, languageOf(path).id)
  return !!call && misfits.every((list) => list.some((misfit) => isMisfit(misfit, call)))
}

/** What a change to a module means for a file that uses others in these places. */
function impactOf(
  run: Run,
  path: string,
  { file, path: target, symbols }: ChangedModule,
  uses: readonly Use[],
): Impact {
  const changed = uses.flatMap((use): ImpactUse[] => {
    const name = memberName(use.fn)
    const symbol = use.file === target ? symbols.get(name) : undefined
    if (!symbol) return []
    const why = symbol.why === 'params' && !isBroken(run, path, use, symbol) ? 'changed' : symbol.why
    return [{ name, why, line: use.line, code: use.code }]
  })
  const found: ImpactUse[] = []
  for (const use of changed.sort((a, b) => Number(a.why === 'changed') - Number(b.why === 'changed'))) {
    const same = found.filter(({ name }) => name === use.name)
    if (same.length < MOST_USES_OF_NAME && found.length < MOST_USES && !same.some(({ line }) => line === use.line))
      found.push(use)
  }
  // Nobody imports a single file of a package.
  const isGone = !run.workingFiles.has(target) && packageOf(target) === undefined
  if (found.length === 0 && isGone) found.push(importOf(target, run.textOf(path).split('\n')))
  const breaks = found.some(({ why }) => why !== 'changed')
  return { kind: breaks ? 'breaks' : found.length > 0 ? 'affected' : 'unaffected', uses: file.path, symbols: found }
}

/** The line that imports a file which is no longer there. */
function importOf(target: string, lines: readonly string[]): ImpactUse {
  const name = importName(target)
  const code = withoutImports(lines)
  const importing = lines.findIndex((line, at) => line !== code[at] && line.includes(name))
  const line = Math.max(0, importing === -1 ? lines.findIndex((each) => each.includes(name)) : importing)
  return { name, why: 'removed', line: line + 1, code: quoteLine(lines[line] ?? '') }
}

const KINDS: readonly Impact['kind'][] = ['breaks', 'affected', 'unaffected']
const byKind = (a: ImpactedFile, b: ImpactedFile) => KINDS.indexOf(a.impact.kind) - KINDS.indexOf(b.impact.kind)

/** Draws the first importers of each kind, those of the different modules in turns. */
function draw(run: Run, impacted: readonly ImpactedFile[]): void {
  const counts = new Map<string, number>()
  const turns = new Map<ImpactedFile, number>()
  for (const each of impacted) {
    const turn = counts.get(each.uses) ?? 0
    turns.set(each, turn)
    counts.set(each.uses, turn + 1)
  }
  const drawn = impacted
    .filter(({ layer }) => layer !== 'test')
    .sort((a, b) => byKind(a, b) || turns.get(a)! - turns.get(b)!)
    .slice(0, MOST_DRAWN)
  for (const { file, uses, layer, impact } of drawn) {
    const id = fileId(file)
    addNode(run, { id, type: 'file', layer, ...fileLabel(file), file, status: 'context', impact })
    run.edges.addEdge({ from: id, to: fileId(uses), kind: 'call' })
  }
}
