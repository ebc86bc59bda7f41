import { basename, dirname, extname, join } from 'node:path/posix'
import type { Impact, ImpactedFile, ImpactUse } from '../../../common/records/findings.ts'
import { textsAt } from '../../git/texts-at.ts'
import { quoted } from '../../packs/contract.ts'
import { GENERATORS, languageOf } from '../../packs/registry.ts'
import { NO_USE_LINE } from '../reading/comment-lines.ts'
import { roleOf } from '../reading/roles.ts'
import {
  addNode,
  type ChangedFile,
  fileId,
  fileLabel,
  isSource,
  quoteLine,
  READER_GLOBS,
  type Run,
} from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { shortName } from './called-names.ts'
import { type ChangedSymbols, changedSymbols } from './changed-symbols.ts'
import { withoutImports } from './import-lines.ts'
import { linkedFiles } from './links.ts'
import type { Gone } from './names.ts'

const SHORTEST_NAME = 3
const MOST_CANDIDATES = 2000
const MOST_DRAWN = 16
const MOST_USES = 12
const MOST_USES_OF_NAME = 3

/** Tells the paths that the repository's code generators write, by their configuration. */
export function generatedOutputs(run: Pick<Run, 'workingFiles' | 'textOf'>): (path: string) => boolean {
  const outputs = new Set<string>()
  for (const config of run.workingFiles)
    for (const generator of GENERATORS)
      if (generator.configs.test(config))
        for (const output of generator.outputs(run.textOf(config)))
          outputs.add(join(dirname(config), output).replace(/\/$/, ''))
  // An output may be a folder. One at the top would make everything generated.
  outputs.delete('.')
  return (path) => {
    for (let at = path; outputs.size > 0 && at !== '.' && at !== '/'; at = dirname(at)) if (outputs.has(at)) return true
    return false
  }
}

/** A changed file that others may import. */
interface ChangedModule {
  file: ChangedFile
  /** Where it was before the change. */
  oldPath: string
  before: string
  symbols: ChangedSymbols
}

/** The unchanged files that import a changed one, those that may break first; draws some of them. */
export function findImpacted(run: Run, isGenerated: (path: string) => boolean): ImpactedFile[] {
  const modules = changedModules(run, isGenerated)
  if (modules.length === 0) return []
  const gone = goneFrom(run, modules)
  const byPath = new Map(modules.flatMap((module) => [module.oldPath, module.file.path].map((path) => [path, module])))
  const changed = new Set(run.files.map(({ path }) => path))
  const impacted: ImpactedFile[] = []
  for (const path of candidates(run, modules)) {
    if (changed.has(path) || !isSource(path)) continue
    for (const target of linkedFiles(run, path, gone)) {
      const module = byPath.get(target)
      const text = module && run.textOf(path)
      if (!module || !text) continue
      const uses = module.file.path
      const impact = run.workingFiles.has(target) ? impactOf(text, uses, module.symbols) : brokenBy(text, module)
      impacted.push({ file: path, uses, layer: roleOf(path, run.config, text), impact })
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
  return files.map((file) => {
    const oldPath = oldPathOf(file)
    const before = texts.get(oldPath) ?? ''
    const symbols = new Map(changedSymbols(file, before, file.content))
    // What only moved to another file of its package is still there for those who use it.
    for (const [name, why] of symbols)
      if (why === 'removed' && shared.get(packageOf(file.path))?.has(name)) symbols.delete(name)
    return { file, oldPath, before, symbols }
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
    for (const name of declaredNames(path, content)) names.add(shortName(name))
  }
  return shared
}

function declaredNames(path: string, text: string): string[] {
  const reader = languageOf(path)
  return [...reader.functions(text), ...reader.declarations(text)].map(({ name }) => name)
}

function goneFrom({ workingFiles }: Run, modules: readonly ChangedModule[]): Gone {
  const paths = modules.map(({ oldPath }) => oldPath).filter((path) => !workingFiles.has(path))
  const names = modules.flatMap(({ file, oldPath, before }): [string, Set<string>][] => {
    if (packageOf(oldPath) === undefined) return []
    const now = new Set(declaredNames(file.path, file.content))
    return [[oldPath, new Set(declaredNames(oldPath, before).filter((name) => !now.has(name)))]]
  })
  return { files: paths.length > 0 ? new Set([...workingFiles, ...paths]) : workingFiles, names: new Map(names) }
}

/** The files that hold a name by which a changed module may be imported, or called within its package. */
function candidates(run: Run, modules: readonly ChangedModule[]): string[] {
  const names = modules.flatMap(({ file, oldPath, symbols }) => {
    const called = packageOf(file.path) === undefined ? [] : [basename(dirname(file.path)), ...symbols.keys()]
    return [importName(file.path), importName(oldPath), ...called]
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

/** What a change to the file `uses` means for an importer, by the importer's text. */
export function impactOf(importer: string, uses: string, symbols: ChangedSymbols): Impact {
  const found = usesOf(importer, symbols)
  const breaks = found.some(({ why }) => why !== 'changed')
  return { kind: breaks ? 'breaks' : found.length > 0 ? 'affected' : 'unaffected', uses, symbols: found }
}

/** The same when the importer names a file that is no longer there. */
function brokenBy(importer: string, { file, oldPath, before }: ChangedModule): Impact {
  const symbols = usesOf(importer, changedSymbols({ path: oldPath, hunks: [] }, before, ''))
  if (symbols.length > 0) return { kind: 'breaks', uses: file.path, symbols }
  const name = importName(oldPath)
  const lines = importer.split('\n')
  const code = withoutImports(lines)
  const importing = lines.findIndex((line, at) => line !== code[at] && line.includes(name))
  const line = Math.max(0, importing === -1 ? lines.findIndex((each) => each.includes(name)) : importing)
  const use: ImpactUse = { name, why: 'removed', line: line + 1, code: quoteLine(lines[line] ?? '') }
  return { kind: 'breaks', uses: file.path, symbols: [use] }
}

function usesOf(importer: string, symbols: ChangedSymbols): ImpactUse[] {
  const names = [...symbols.keys()].filter((name) => name.length >= SHORTEST_NAME)
  const longestFirst = names.sort((a, b) => b.length - a.length).map(quoted)
  const wanted = new RegExp(`(?<![\\w$])(?:${longestFirst.join('|')})(?![\\w$])`, 'g')
  if (names.length === 0 || importer.search(wanted) === -1) return []

  const found: ImpactUse[] = []
  const counts = new Map<string, number>()
  for (const [at, line] of withoutImports(importer.split('\n')).entries()) {
    if (found.length >= MOST_USES) break
    if (NO_USE_LINE.test(line)) continue
    for (const name of new Set(line.match(wanted))) {
      const count = counts.get(name) ?? 0
      if (count >= MOST_USES_OF_NAME) continue
      counts.set(name, count + 1)
      found.push({ name, why: symbols.get(name)!, line: at + 1, code: quoteLine(line) })
    }
  }
  return found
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
