import type { LayerRule, Pack, StackMarker } from '../contract.ts'
import { anyPattern } from './any-pattern.ts'

const TEST_FOLDERS = [
  '__tests__|__mocks__|__snapshots__|mocks|tests?|spec|e2e|cypress|playwright|test-?data|[a-zA-Z]*[mM]ock-?[dD]ata',
  '(?:[\\w-]+[-_])?(acceptance|functional|integration|smoke|system|unit)[-_]?tests?',
  // `shop-tests`, but not `ab-tests`, which an application may offer
  '(?!ab[-_])[\\w-]+[-_]tests',
  // `apitests`, but not `contests`
  '[a-z\\d]+(?<!at|con|pro)tests',
  'test-?(?:int|utils?|helpers?|support)',
]
const BUILD_TOOLS =
  'babel|config-overrides|esbuild|eslint|[gG]runtfile|gulpfile|jest|karma|metro|postcss|rollup|rspack|tailwind|vite|vitest|webpack'

const OUTSIDE_TESTS = '^(?:(?!tests?/|e2e/)[^/]+/)*?'

const layers: LayerRule[] = [
  // The routes and pages of Next.js and SvelteKit. "test" may be part of their path: `app/api/webhooks/test/route.ts`.
  {
    layer: 'entry',
    match: new RegExp(
      `${OUTSIDE_TESTS}((app/(.+/)?route|pages/api/.+|src/routes/(.+/)?\\+((page|layout)\\.)?server)\\.[jt]s|app/api/(.+/)?route\\.[jt]sx)$`,
    ),
  },
  {
    layer: 'ui',
    match: new RegExp(
      `${OUTSIDE_TESTS}(app/(.+/)?(page|layout)\\.[jt]sx|src/routes/(.+/)?\\+((page|layout)\\.[jt]s|[^/]+\\.svelte))$`,
    ),
  },
  {
    layer: 'test',
    match: anyPattern(
      new RegExp(`(^|/)(${TEST_FOLDERS.join('|')})/`),
      // `orders.test.ts`, `orders.spec-helpers.ts`, `orders-spec.js`
      /\.(\w*(?<!la)test|spec|integ|cy|e2e)(-\w+)?\.\w+$|-(test|spec)\.\w+$|(^|\/)setup-?[tT]ests?\.\w+$/,
      /(^|\/)((e2e_)?test_[^/]*|[^/]*_test|tests|conftest|testing(\/.+)?)\.py$/,
      /_test(_(helpers?|utils?))?\.go$|(^|\/)(mock|fake)_[^/]+\.go$|^testing\/|(^|\/)(testing|testenv|test_utils)\/.+\.go$/,
      // An application may have routes that add data.
      /^(?!(.+\/)?(controllers?|handlers|routers?|routes)\/)(.+\/)?seed(er)?s?(\/|\.\w+$)/,
    ),
  },
  // Tinybird's queries and tables
  { layer: 'data', match: /\.(pipe|datasource)$/ },
  { layer: 'schema', match: /\.(graphql|gql|proto)$|(^|\/)schema\.(ts|js)$|typeDefs/ },
  // An application may have routes and screens for migrating data.
  {
    layer: 'migration',
    match:
      /^(?!(.+\/)?(controllers?|pages|components)\/)(.+[/_-])?(migrations|(db|database|sql)\/migration|migration(?=\/(\w+\/)?[^/]*\d{4}))\/|\.sql$|(^|\/)((alembic|revisions)\/(.+\/)?versions\/|alembic\/env\.py$|meta\/(_journal|\d+_snapshot)\.json$)/,
  },
  {
    layer: 'ui',
    match: anyPattern(
      /\.(vue|svelte|astro|[jt]sx)$/,
      /\.(component|page|stories)\.[jt]s$/,
      // The hooks of React: `useOrders.ts`, but not `useCase.ts`
      /^(?!(.+\/)?(backend|middlewares?|server)\/)(.+\/)?use(?!-?[cC]ases?\b)(-[a-z]|[A-Z])[\w-]*\.[jt]s$/,
      /^(?!(.+\/)?docs?\/).+\.(html?|gohtml|templ|hbs|handlebars|mustache|liquid|edge|ejs|erb|eta|mako|marko|pug|njk|jade|jinja2?|twig|css|s[ac]ss|less|pcss|styl)$/,
      /(^|\/)(static([-_]src)?|public|assets|htdocs|wwwroot|webapp\/js)\/(.+\/)?[^/.][^/]*\.js$/,
      /(^|\/)(static|public|assets)\/(js|scripts|src|ts)\/.+(?<!\.d)\.ts$/,
    ),
  },
  {
    layer: 'config',
    match: anyPattern(
      /package\.json$|requirements[^/]*\.(txt|in)$|(^|\/)(Pipfile|go\.(mod|sum))$/,
      /\.(ya?ml|toml|ini|cfg|conf|env|nix|patch|plist|properties|service|sample|template|(ba|z)?sh|bat|ps1)$|\.dist(\.\w+)?$/,
      /(^|\/)\.([^/]+$|(agents|circleci|claude|cursor|devcontainer|husky|idea|kiro|vscode)\/)/,
      // The settings of documentation sites
      /(^|\/)\.(docusaurus|storybook|vitepress|vuepress)\/([^/]+|.+\.[cm]?[jt]s)$|(^|\/)sidebars?\.[cm]?[jt]s$|(^|\/)docs?\/(source\/)?conf\.py$|^setup\.py$/,
      // `Makefile`, `LICENSE`, `shop.Dockerfile`
      /(^|\/)([A-Z][A-Za-z]*|[\w-]*\.?[Dd]ockerfile[\w.-]*)$/,
      // At the top of a package, data is for its tools: `biome.json`, `apps/web/vercel.json`
      /^((apps|packages)\/[^/]+\/)?[^/]+\.jsonc?$|(^|\/)[jt]sconfig[^/]*\.json$/,
      /(^|\/)[a-z.-]+\.config\.[cm]?[jt]s$|^packages\/([\w-]+-)?(eslint|prettier|tailwind)(-[\w-]+)?\/[^/]+\.[cm]?[jt]s$/,
      new RegExp(`(^|/)(${BUILD_TOOLS})([.-][^/]*)?\\.[cm]?[jt]s$`),
    ),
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

export const project: Pack = {
  id: 'shared/project',
  name: 'Project layout',
  layers,
  markers,
  // Tests with other names, such as `orders.integration.ts`, and Python's factories for their data
  roles: [
    { layer: 'test', registers: /^describe(?:\.\w+)?\(|^class\s+\w+\(factory\.|^class\s+\w+\(DjangoModelFactory\b/m },
  ],
}

const GENERATED = '(^|/)(node_modules|\\.next|__generated__|generated-schema|generated)/'
/** TypeScript and Go are compiled to other files, so a build doesn't write them. */
const COMPILED = '(?<!\\.d)\\.([cm]?tsx?|go)$'
/** A build copies Python only to `build/lib`, so other modules are code, such as the builds of a factory. */
const PYTHON = '(?!lib[./]|bdist).*\\.py$'

/** Folders with generated or installed files. */
export const OUTPUT = new RegExp(`${GENERATED}|(^|/)(dist|build|coverage)/`)

export const IGNORE = new RegExp(
  [
    GENERATED,
    '(^|/)dist/',
    '(^|/)\\.yarn/(?!patches/)',
    // Some repositories keep the scripts of a build in folders with these names.
    `(^|/)(build|coverage)/(?!.*${COMPILED}|${PYTHON})`,
    '(package-lock\\.json|yarn\\.lock|pnpm-lock\\.yaml|\\.(png|jpg|jpeg|gif|svg|ico|lock|map|min\\.(js|css)))$',
  ].join('|'),
)

/**
 * Third-party code that is stored in the repository. It says nothing about how the repository's own code works. The
 * vendors of a shop aren't meant: only a `vendor` folder at the top, among static files, or with packages of Go, whose
 * folders start with a domain.
 */
export const VENDORED = anyPattern(
  /^vendor\/|(^|\/)(vendor\/[\w-]+(\.[\w-]+)+|(assets|js|libs?|public|static)\/(.+\/)?vendors?)\//i,
  /(^|\/)(third[-_]?party|bower_components|pdfjs|_static)\//i,
  /[-.](min|umd|bundle|standalone|global)\.[cm]?js$|(^|\/)workbox-[\da-f]+\.js$/i,
)

/** The documentation and examples, which are often built with other tools than the application. */
export const EXPLAINS = /^(?:[^/]+\/)?(?:(?:[\w-]*[-_]|api)?docs?|documentation|examples?|samples?)\//

const SCRIPT = new RegExp(`^(?!.*${GENERATED})(.*/)?((build|coverage)/.*\\.([cm]?jsx?|py)$|dist/.*${COMPILED})`)
/** Names in the output of compilers and bundlers. */
const BUNDLED = /webpackBootstrap|\b__(esModule|commonJS|toESM|defProp)\b|\/\/# sourceMappingURL=/
const LONGEST_BY_HAND = 1000

/** Whether an ignored file is a hand-written script of a build, such as `build/release.js`, and not its output. */
export function isBuildScript(path: string, read: () => string): boolean {
  if (!SCRIPT.test(path) || VENDORED.test(path)) return false
  const text = read()
  return !isWritten(text) && !BUNDLED.test(text) && text.split('\n').every(({ length }) => length <= LONGEST_BY_HAND)
}

export const PROSE = /\.(md[cx]?|markdown|rst|txt|adoc)$/i

const BUILD_INPUT = /(^|\/)((requirements|constraints)[^/]*|CMakeLists)\.txt$/i

export const isProse = (path: string): boolean => PROSE.test(path) && !BUILD_INPUT.test(path)

/** Data for code, such as translations. */
export const DATA = /\.(json5?|csv|tsv|pot?|xlf|arb|dump)$/i

// The codes of ISO 639-1.
const LANGUAGE_CODES = new Set(
  (
    'aa ab ae af ak am an ar as av ay az ba be bg bi bm bn bo br bs ca ce ch co cr cs cu cv cy da de dv dz ee el en eo es ' +
    'et eu fa ff fi fj fo fr fy ga gd gl gn gu gv ha he hi ho hr ht hu hy hz ia id ie ig ii ik io is it iu ja jv ka kg ki ' +
    'kj kk kl km kn ko kr ks ku kv kw ky la lb lg li ln lo lt lu lv mg mh mi mk ml mn mr ms mt my na nb nd ne ng nl nn no ' +
    'nr nv ny oc oj om or os pa pi pl ps pt qu rm rn ro ru rw sa sc sd se sg si sk sl sm sn so sq sr ss st su sv sw ta te ' +
    'tg th ti tk tl tn to tr ts tt tw ty ug uk ur uz ve vi vo wa wo xh yi yo za zh zu'
  ).split(' '),
)
const TEXTS = /(?:^|\/)(?:(?:locales?|translations)\/(.+)|(?:i18n|lang)\/([^/]+))\.[cm]?[jt]s$/
const LANGUAGE = /^([a-z]{2})(?:[-_][A-Za-z]{2,4})?$/

/** Whether a file contains translations as code, such as `locales/pt-br/errors/user.ts` or `lang/de.js`. */
export function isTranslation(path: string): boolean {
  const [, below, name = ''] = TEXTS.exec(path) ?? []
  return (below ?? name).split('/').some((part) => LANGUAGE_CODES.has(LANGUAGE.exec(part)?.[1] ?? ''))
}

/** Notes at the start of generated files. */
const WRITTEN_BY_PROGRAM = /Code generated .*DO NOT EDIT|@generated\b|\bauto(?:matically |-| )?generated\b/i
const LONGEST_HEAD = 600
export const isWritten = (text: string): boolean => WRITTEN_BY_PROGRAM.test(text.slice(0, LONGEST_HEAD))
