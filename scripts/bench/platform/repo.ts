import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { git } from '../input/input.ts'
import { casesOf, edited, functionNames, type Kind, type Module, pathOf, testOf, textOf } from './code.ts'
import { type Random, seeded } from './random.ts'

/** A repository like that of a company, with several worktrees. */
export interface Platform {
  /** The main checkout, on `main`: 4,700 files in 15 packages. */
  repo: string
  /** A worktree whose branch changes 465 files in 40 commits. */
  feature: string
  /** Worktrees with 20 changed files and with one. */
  twenty: string
  one: string
  /** The commit from which all of them branch off. */
  base: string
}

const PACKAGES =
  'core auth billing orders catalog search shipping mail reports import export admin web mobile jobs'.split(' ')
/** The percentage of each kind of module. A module imports only earlier ones. */
const KINDS: [Kind, number][] = [
  ['lib', 30],
  ['data', 16],
  ['services', 24],
  ['jobs', 4],
  ['routes', 6],
  ['components', 20],
]
const SEED = 23
const MODULES = 2350
const TESTS = 770
const FILES = 4700
const COMMITS = 40
const ADJECTIVES =
  'Open Late Paid Final Daily Local Remote Shared Hidden Active Archived Weekly Partial Pending Expired Cached'.split(
    ' ',
  )
const NOUNS =
  'Invoice Order Shipment Customer Account Payment Refund Ticket Product Stock Price Tax Label Route Session Report Export Filter Address Budget Contract Coupon Device Event'.split(
    ' ',
  )

let written: Promise<Platform> | undefined

/** Created in the benchmarks' folder on the first call. */
export function platformIn(folder: string): Promise<Platform> {
  written ??= writePlatform(join(folder, 'platform'))
  return written
}

/** Platforms with different seeds have no file in common. */
export async function writePlatform(folder: string, seed = SEED): Promise<Platform> {
  const [repo, feature] = [join(folder, 'main'), join(folder, 'feature')]
  mkdirSync(repo, { recursive: true })
  git(repo, 'init', '--quiet', '--initial-branch', 'main')
  git(repo, 'config', 'gc.auto', '0')
  const importing = ['-c', 'core.compression=1', 'fast-import', '--quiet', '--depth=0']
  execFileSync('git', importing, { cwd: repo, input: writeHistory(seed) })
  git(repo, 'reset', '--quiet', '--hard', 'main')
  git(repo, 'worktree', 'add', '--quiet', feature, 'feature')
  const base = execFileSync('git', ['rev-parse', 'main'], { cwd: repo, encoding: 'utf8' }).trim()
  const [twenty, one] = [await worktreeAt(repo, 'twenty', 20, 0, seed), await worktreeAt(repo, 'one', 1, 0, seed)]
  await settle(repo, feature)
  return { repo, feature, twenty, one, base }
}

/** `git status` rereads files that are as new as its index. Real ones are older, so wait and update the index. */
async function settle(...worktrees: string[]): Promise<void> {
  await wait(1000)
  for (const worktree of worktrees) git(worktree, 'status', '--porcelain')
}

/** Adds another worktree, and edits this many files in it. `from` selects different files. */
export async function worktreeAt(repo: string, name: string, files: number, from = 0, seed = SEED): Promise<string> {
  const folder = join(repo, '..', name)
  git(repo, 'worktree', 'add', '--quiet', '-b', name, folder, 'feature~40')
  const modules = planModules(seeded(seed))
  const random = seeded(seed + from)
  for (let n = 0; n < files; n++) {
    const module = modules[((from + n) * 97 + 5) % modules.length]!
    const file = join(folder, pathOf(module))
    writeFileSync(file, edited(random, readFileSync(file, 'utf8'), module, 10))
  }
  await settle(folder)
  return folder
}

type Texts = Map<string, string>

/** Returns the input for `git fast-import`. */
function writeHistory(seed: number): string {
  const random = seeded(seed)
  const modules = planModules(random)
  const files: Texts = new Map(modules.map((module) => [pathOf(module), textOf(random, module)]))
  const tested = modules.filter(({ kind }) => kind !== 'components').slice(0, TESTS)
  for (const module of tested) files.set(testPath(module), testOf(random, module))
  for (const [path, text] of settings()) files.set(path, text)
  while (files.size < FILES) files.set(...otherFile(random, files.size))

  const edit = (module: Module, lines: number) => edited(random, files.get(pathOf(module))!, module, lines)
  const changes = changesIn(random, files, modules, tested, edit)
  const commits = [commit('main', 'Start', files)]
  const each = Math.ceil(changes.length / COMMITS)
  for (let n = 0; n < COMMITS; n++) {
    const changed = new Map(changes.slice(n * each, (n + 1) * each).flat())
    commits.push(commit('feature', `Step ${n + 1}`, changed, n === 0 ? 'main' : undefined))
  }
  return commits.join('')
}

function planModules(random: Random): Module[] {
  const modules: Module[] = []
  const taken = new Set<string>()
  const draws = KINDS.flatMap(([kind, share]) => Array.from({ length: share }, () => kind))
  // Sorted by kind, so that modules can import those of earlier kinds.
  const kinds = Array.from({ length: MODULES }, (_, n) => draws[Math.floor((n * draws.length) / MODULES)]!)
  for (const [n, kind] of kinds.entries()) {
    const pkg = PACKAGES[n % PACKAGES.length]!
    const lines = random.size(80, 3000)
    let words = [random.of(NOUNS), random.of(NOUNS)]
    while (taken.has([pkg, kind, ...words].join())) words = [random.of(ADJECTIVES), ...words]
    taken.add([pkg, kind, ...words].join())
    const subject = words.join('')
    const near = modules.filter((other) => other.package === pkg)
    const imports = new Set<Module>()
    for (let left = n === 0 ? 0 : random.between(5, 15); left > 0; left--) {
      const among = near.length > 10 && random.below(10) < 8 ? near : modules
      // The square makes a few modules very popular.
      imports.add(among[Math.floor(random.next() ** 2 * among.length)]!)
    }
    modules.push({
      package: pkg,
      kind,
      name: words.join('-').toLowerCase(),
      subject,
      functions: functionNames(random, kind, subject, lines),
      lines,
      imports: [...imports],
    })
  }
  return modules
}

const testPath = (module: Module) => pathOf(module).replace(/\.ts$/, '.test.ts')

function settings(): [path: string, text: string][] {
  const write = (value: object) => `${JSON.stringify(value, null, 2)}\n`
  const root = { name: 'platform', private: true, workspaces: ['packages/*'] }
  return [
    ['package.json', write(root)],
    ...PACKAGES.flatMap((name): [string, string][] => [
      [
        `packages/${name}/package.json`,
        write({
          name: `@platform/${name}`,
          exports: { './*': './src/*.ts' },
          dependencies: { express: '4.21.0', pg: '8.13.0', react: '19.0.0', zod: '4.0.0' },
        }),
      ],
      [
        `packages/${name}/tsconfig.json`,
        write({ compilerOptions: { baseUrl: '.', jsx: 'react-jsx', paths: { '@/*': ['./src/*'] } } }),
      ],
    ]),
  ]
}

/** Returns a document, styles, translations, configuration, a migration or, rarely, a large data file. */
function otherFile(random: Random, n: number): [path: string, text: string] {
  const folder = `packages/${random.of(PACKAGES)}`
  const list = (length: number, line: (at: number) => string) =>
    `${Array.from({ length }, (_, at) => line(at)).join('\n')}\n`
  const word = () => random.of(NOUNS).toLowerCase()
  const lines = random.size(45, 500)
  if (n % 200 === 0)
    return [
      `${folder}/fixtures/data-${n}.json`,
      `[\n${list(3400, (at) => `  { "id": ${at}, "name": "${word()}", "total": ${random.below(1e9)} },`)}  {}\n]\n`,
    ]
  switch (n % 5) {
    case 0:
      return [
        `docs/${word()}-${n}.md`,
        list(lines, (at) =>
          at % 9 ? `The ${word()} of each ${word()} is kept with its ${word()} until it is paid.` : `\n## ${word()}\n`,
        ),
      ]
    case 1:
      return [
        `${folder}/texts/texts-${n}.json`,
        `{\n${list(lines, (at) => `  "${word()}.${word()}.${at}": "The ${word()} of your ${word()}",`)}  "end": ""\n}\n`,
      ]
    case 2:
      return [
        `${folder}/src/styles/${word()}-${n}.css`,
        list(lines, (at) => `.${word()}-${at} { margin: ${random.below(40)}px; color: var(--${word()}); }`),
      ]
    case 3:
      return [`deploy/${word()}-${n}.yaml`, list(lines, (at) => `${word()}_${at}: ${random.below(1000)}`)]
    default:
      return [
        `${folder}/migrations/${n}.sql`,
        list(Math.ceil(lines / 4), (at) => `ALTER TABLE ${word()}s ADD COLUMN ${word()}_${n}_${at} integer;`),
      ]
  }
}

/** Returns the changes of the branch. Each one has the new texts of its files, or null for deleted files. */
function changesIn(
  random: Random,
  files: Texts,
  modules: readonly Module[],
  tested: readonly Module[],
  edit: (module: Module, lines: number) => string,
): [path: string, text: string | null][][] {
  // This selects modules of all kinds and packages. None of them is changed twice.
  const picked = modules.filter((_, n) => n % 7 === 2)
  const others = [...files.keys()].filter((path) => /\.(?:md|ya?ml|css|sql)$/.test(path))
  return [
    ...picked.slice(0, 195).map((module): [string, string][] => [[pathOf(module), edit(module, random.size(18, 400))]]),
    ...picked.slice(195, 250).map((module): [string, string][] => {
      const added = { ...module, name: `${module.name}-next`, subject: `${module.subject}Next` }
      const functions = functionNames(random, added.kind, added.subject, added.lines)
      return [[pathOf(added), textOf(random, { ...added, functions, imports: [module, ...module.imports] })]]
    }),
    ...picked.slice(250, 270).map((module): [string, string | null][] => [
      [pathOf(module), null],
      [pathOf({ ...module, name: `${module.name}-moved` }), edit(module, 4)],
    ]),
    ...picked.slice(270, 300).map((module): [string, null][] => [[pathOf(module), null]]),
    ...tested.slice(0, 100).map((module): [string, string][] => {
      const path = testPath(module)
      const text = files.get(path)!.replace(/\n\}\)\n$/, `\n${casesOf(random, module, random.size(5, 60))}\n})\n`)
      return [[path, text]]
    }),
    ...others.slice(0, 65).map((path): [string, string][] => {
      const lines = files.get(path)!.split('\n')
      const at = random.below(lines.length - 5)
      return [[path, [...lines.slice(0, at), ...lines.slice(at, at + 12), ...lines.slice(at + 4)].join('\n')]]
    }),
  ]
}

function commit(branch: string, title: string, files: ReadonlyMap<string, string | null>, from?: string): string {
  const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`
  const changes = Array.from(files, ([path, text]) =>
    text === null ? `D ${path}\n` : `M 100644 inline ${path}\n${data(text)}`,
  )
  const head = `commit refs/heads/${branch}\ncommitter Bench <bench@example.com> 1700000000 +0000\n${data(title)}`
  return `${head}${from ? `from refs/heads/${from}\n` : ''}${changes.join('')}\n`
}
