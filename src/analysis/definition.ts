import type { DefinitionHit } from '../../common/records/analysis.ts'
import { readWorking } from '../git/files/working-files.ts'
import { quoted } from '../packs/contract.ts'
import { languageOf } from '../packs/registry.ts'
import { type ServiceRegistry, serviceRegistry } from './effects/services.ts'
import { linesWith } from './reading/search.ts'
import { analyzeConfig } from './rules/config.ts'
import { importedNames } from './text/imported-names.ts'
import { keptFor, type Worktree, workingFiles } from './worktree-files.ts'

/** A name or module in a file, for which the user wants to see the definition. */
export interface DefinitionRequest {
  file: string
  name?: string
  /** The line that contains the name. */
  text?: string
  /** A module specifier, to open its file instead of a name's definition. */
  module?: string
}

const REGISTRY_MS = 60_000
const MOST_PLACES = 8

const registryOf = keptFor(REGISTRY_MS, async (worktree) =>
  serviceRegistry(worktree.path, analyzeConfig(worktree.path), await workingFiles(worktree)),
)

/** Returns null if no definition is found. */
export async function findDefinition(worktree: Worktree, request: DefinitionRequest): Promise<DefinitionHit | null> {
  const { path: repo } = worktree
  const { file, name = '', text = '', module } = request
  const files = await workingFiles(worktree)
  const resolve = (specifier: string) => languageOf(file).resolve(file, specifier, files, repo)
  if (module) {
    const found = resolve(module)
    return found ? { file: found, line: 1, name: module } : null
  }
  if (!/^[\w$]+$/.test(name)) return null
  const place = (path: string, wanted: string | undefined) => {
    const line = wanted && lineOf(readWorking(repo, path), path, wanted)
    return { file: path, line: line || 1, name }
  }

  const service = serviceOn(text, name, await registryOf(worktree))
  if (service) return place(service.file, service.method)

  const content = readWorking(repo, file)
  const owner = new RegExp(`([\\w$]+)\\.${quoted(name)}(?![\\w$])`).exec(text)?.[1]
  const imported = importedNames(content).find(({ local }) => local === name || local === owner)
  if (imported) {
    const path = resolve(imported.specifier)
    if (!path) return { external: imported.specifier, name }
    return place(path, imported.local === name ? imported.name : name)
  }

  const line = lineOf(content, file, name)
  return line ? { file, line, name } : search(repo, name, file)
}

/** Finds the service that a line uses through the registry: the one with the method `name`, or `name` itself. */
function serviceOn(
  text: string,
  name: string,
  registry: ServiceRegistry | null,
): { file: string; method?: string } | undefined {
  if (!registry) return undefined
  const service = new RegExp(`services\\.(\\w+)\\.${quoted(name)}(?![\\w$])`).exec(text)?.[1]
  const ofMethod = service && registry.byName.get(service)
  if (ofMethod) return { file: ofMethod, method: name }
  const own = new RegExp(`services\\.${quoted(name)}(?![\\w$])`).test(text) && registry.byName.get(name)
  return own ? { file: own } : undefined
}

// Patterns for the line that defines a name, most reliable first.
const CODE_SHAPES = [
  (name: string) =>
    `^\\s*(?:export\\s+)?(?:default\\s+)?(?:declare\\s+)?(?:abstract\\s+)?(?:async\\s+)?(?:function\\s*\\*?|const|let|var|class|interface|type|enum)\\s+${name}(?![\\w$])`,
  (name: string) =>
    `^\\s*(?:(?:public|private|protected|static|readonly|override|async|get|set)\\s+)*${name}\\s*(?:<[^>]*>)?\\s*(?:=\\s*(?:async\\s*)?)?\\([^;]*$`,
  (name: string) => `^\\s*${name}\\s*:\\s*(?:async\\s*)?(?:function\\b|\\(|[\\w$]+\\s*=>)`,
]
const GRAPHQL_SHAPES = [
  (name: string) =>
    `^\\s*(?:extend\\s+)?(?:type|input|enum|interface|union|scalar)\\s+${name}(?![\\w$])|^\\s*${name}\\s*[(:]`,
]

/** Returns the number of the line that defines a name. */
export function lineOf(text: string, path: string, name: string): number | undefined {
  const lines = text.split('\n')
  for (const shape of /\.(?:graphql|gql)$/.test(path) ? GRAPHQL_SHAPES : CODE_SHAPES) {
    const defines = new RegExp(shape(quoted(name)))
    const at = lines.findIndex((line) => defines.test(line))
    if (at !== -1) return at + 1
  }
  return undefined
}

const NOT_SEARCHED = /\.(?:test|spec)\.[cm]?[jt]sx?$|__generated__|\/dist\//

/** Searches the repository for likely definitions. Those in the same app as `file` come first. */
async function search(repo: string, name: string, file: string): Promise<DefinitionHit | null> {
  const keywords = '(function\\*?|const|let|class|interface|type|enum)'
  const declared = `${keywords}[[:space:]]+${quoted(name)}([^[:alnum:]_$]|$)`
  const method = `^[[:space:]]*((public|private|protected|static|async)[[:space:]]+)*${quoted(name)}[[:space:]]*\\(.*\\)[^;]*\\{[[:space:]]*$`
  const globs = ['*.ts', '*.tsx', '*.js', '*.jsx', '*.mjs']
  const found = await linesWith(repo, { patterns: [declared, method], as: 'extended', globs })
  const app = `${file.split('/').slice(0, 2).join('/')}/`
  const away = ({ path }: { path: string }) => Number(!path.startsWith(app))
  const [best, ...others] = found
    .filter(({ path }) => !NOT_SEARCHED.test(path))
    .sort((a, b) => away(a) - away(b) || a.path.length - b.path.length)
    .slice(0, MOST_PLACES)
    .map(({ path, line }) => ({ file: path, line }))
  return best ? { ...best, name, others } : null
}
