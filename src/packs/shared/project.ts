import type { LayerRule, Pack, StackMarker } from '../contract.ts'

const layers: LayerRule[] = [
  // With file-based routes, "test" may be part of a path: `app/api/webhooks/[id]/test/route.ts`.
  { layer: 'entry', match: /^(?:(?!tests?\/|e2e\/)[^/]+\/)*?app\/(?:.+\/)?(?:tests?|e2e)\/(?:.+\/)?route\.[jt]s$/ },
  {
    layer: 'test',
    match:
      /(^|\/)(__tests__|__mocks__|tests?|test-utils|spec|e2e|cypress|playwright)\/|\.(\w*test|spec|cy)\.\w+$|-(test|spec)\.\w+$|(^|\/)(test_[^/]*|[^/]*_test|conftest)\.py$|_test\.go$|(^|\/)seed(er)?s?(\/|\.\w+$)/,
  },
  { layer: 'schema', match: /\.(graphql|gql|proto)$|(^|\/)schema\.(ts|js)$|typeDefs/ },
  { layer: 'migration', match: /(^|\/)migrations?\/|\.sql$|(^|\/)alembic\/versions\// },
  // Must precede the next rules: SvelteKit keeps pages in `routes/` and components in `lib/`.
  { layer: 'ui', match: /\.(vue|svelte)$/ },
  {
    layer: 'entry',
    match:
      /resolver|controller|handler|route|(Resolver|Controller|Handler|Routes?)\.(?![jt]sx)\w+$|(^|\/)pages\/api\/|(^|\/)(views|urls|endpoints|routers?|viewsets)(\.py$|\/[^/]*\.py$)/,
  },
  { layer: 'entry', match: /(^|\/)api\//, weak: true },
  {
    layer: 'data',
    match:
      /repositor(y|ies)|Repository\.(?![jt]sx)\w+$|(^|\/)(dao|db|models?)\/|prisma|\.repo\.\w+$|(^|\/)(models|crud|managers)\.py$/,
  },
  {
    layer: 'service',
    match:
      /service|usecase|domain|(Service|UseCase|Job|Worker)\.(?![jt]sx)\w+$|lib\/(?!(.*\/)?(types?|constants?|utils?|icons?)[/.])|job|worker/,
  },
  { layer: 'ui', match: /components?\/|(^|\/)pages\/|\.(tsx|jsx)$/ },
  {
    layer: 'config',
    match:
      /package\.json$|\.(ya?ml|toml|ini)$|(^|\/)\.env|config|(^|\/)settings(\.py$|\/[^/]*\.py$)|requirements[^/]*\.txt$|(^|\/)(Pipfile|go\.(mod|sum))$/,
  },
]

const markers: StackMarker[] = [
  [/(^|\/)Dockerfile$/, 'Docker', 'infra'],
  [/docker-compose\.ya?ml$/, 'Docker Compose', 'infra'],
  [/(^|\/)go\.mod$/, 'Go', 'language'],
  [/(^|\/)(requirements\.txt|pyproject\.toml)$/, 'Python', 'language'],
  [/(^|\/)Gemfile$/, 'Ruby', 'language'],
  [/\.tf$/, 'Terraform', 'infra'],
  [/(^|\/)\.github\/workflows\//, 'GitHub Actions', 'ci'],
]

export const project: Pack = { id: 'shared/project', name: 'Project layout', layers, markers }

/** Folders with generated or installed files. */
export const OUTPUT = /(^|\/)(node_modules|dist|build|\.next|coverage|__generated__|generated-schema|generated)\//

export const IGNORE = new RegExp(
  `${OUTPUT.source}|(package-lock\\.json|yarn\\.lock|pnpm-lock\\.yaml|\\.(png|jpg|jpeg|gif|svg|ico|lock|map))$`,
)

/** Third-party code that is stored in the repository. It says nothing about how the repository's own code works. */
export const VENDORED =
  /(^|\/)(vendors?|third[-_]?party|bower_components|pdfjs|_static)\/|[-.](min|umd|bundle|standalone|global)\.[cm]?js$/i

/** Whether a changed file is read as code. Others are only listed: binary files, lock files and build output. */
export const isCodeFile = ({ path, binary }: { path: string; binary?: boolean }): boolean =>
  !binary && !IGNORE.test(path)

export const PROSE = /\.(mdx?|markdown|rst|txt|adoc)$/i

const BUILD_INPUT = /(^|\/)((requirements|constraints)[^/]*|CMakeLists)\.txt$/i

export const isProse = (path: string): boolean => PROSE.test(path) && !BUILD_INPUT.test(path)

/** Data for code, such as translations. */
export const DATA = /\.(json5?|csv|tsv|pot?|xlf|arb)$/i

/** Translations that are written as code: `locales/pt-br/errors/user.ts`, `lang/de.js`. */
export const TRANSLATION =
  /(^|\/)((locales?|translations)\/([^/]+\/)*[a-z]{2}([-_][A-Za-z]{2,4})?(\/.+)?|(i18n|lang)\/[a-z]{2}([-_][A-Za-z]{2,4})?)\.[cm]?[jt]s$/

/** Notes at the start of generated files. */
const WRITTEN_BY_PROGRAM = /Code generated .*DO NOT EDIT|@generated\b|\bauto(?:matically |-| )?generated\b/i
const LONGEST_HEAD = 600
export const isWritten = (text: string): boolean => WRITTEN_BY_PROGRAM.test(text.slice(0, LONGEST_HEAD))
