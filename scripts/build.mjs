// Writes dist/: the command line, the worker, the diagnostics module and the page; and desktop/dist/: the desktop app.
// `build()` is quick enough to run at every start; `buildIfStale()` makes even that unnecessary.
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { root } from './setup.mjs'

const dist = join(root, 'dist')
const desktopDist = join(root, 'desktop/dist')
/** Where the next ones are made: a place for each process, since several may build at once. */
const made = join(root, 'node_modules/.cache/quillmap', `dist-${process.pid}`)
const desktopMade = `${made}-desktop`
const STAMP = 'built-from'
const require = createRequire(import.meta.url)

/** Programs that Node starts by their file, by the name they get in dist/. */
const PROGRAMS = {
  // Agents' settings are told apart from other people's by the product's name in this file name.
  'bin/quillmap': 'bin/quillmap.ts',
  'src/analysis-worker': 'src/work/queue/analysis-worker.ts',
  'src/diagnostics': 'src/account/diagnostics.ts',
  'src/first-start': 'src/cli/first-start.ts',
  'src/browser-holder': 'src/browser/holder/holder.ts',
}

/** The desktop app's own, by the name they get in desktop/dist/. */
const DESKTOP_PROGRAMS = {
  main: 'desktop/main.ts',
  // The app on a machine without a desktop, for tests.
  'stand-in': 'test/support/stand-in/main.ts',
}

const FONTS = {
  'inter.woff2': '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2',
  'jetbrains-mono-400.woff2': '@fontsource/jetbrains-mono/files/jetbrains-mono-latin-400-normal.woff2',
  'jetbrains-mono-500.woff2': '@fontsource/jetbrains-mono/files/jetbrains-mono-latin-500-normal.woff2',
}

/** What the export fills with its data and the page's script; it looks for exactly these texts. */
const PLACEHOLDERS = ['<script id="quillmap-data"></script>', '<script type="module" src="app.js"></script>']

export async function build() {
  const esbuild = await import('esbuild')
  // Taken first: a file saved while we build makes the result stale.
  const from = sources()
  const clear = () => {
    for (const folder of [made, desktopMade]) rmSync(folder, { recursive: true, force: true })
  }
  clear()
  try {
    await Promise.all([buildPrograms(esbuild).then(storeDemo), buildPage(esbuild), buildDesktop(esbuild)])
  } catch (error) {
    clear()
    throw error
  } finally {
    // Its own process would otherwise live as long as the engine that `npm start` runs in this one.
    await esbuild.stop()
  }
  writeFileSync(join(made, STAMP), from)
  putInPlace(desktopMade, desktopDist)
  putInPlace(made, dist)
}

/**
 * Replaces the last build in one step, so that a running engine keeps its page, also when a build fails.
 *
 * @param {string} made
 * @param {string} dist
 */
function putInPlace(made, dist) {
  const old = `${made}-old`
  while (existsSync(made)) {
    try {
      if (existsSync(dist)) renameSync(dist, old)
      renameSync(made, dist)
    } catch (error) {
      // Another build was put there, or taken away, in between.
      const { code = '' } = /** @type {NodeJS.ErrnoException} */ (error)
      if (!['ENOENT', 'ENOTEMPTY', 'EEXIST'].includes(code)) throw error
    }
    rmSync(old, { recursive: true, force: true })
  }
}

export async function buildIfStale() {
  const stamp = join(dist, STAMP)
  if (!existsSync(stamp) || !existsSync(desktopDist) || readFileSync(stamp, 'utf8') !== sources()) await build()
}

/**
 * Each command's code stays in files of its own, so that a command loads only what it needs.
 *
 * @type {import('esbuild').BuildOptions}
 */
const FOR_NODE = {
  chunkNames: 'chunks/[name]-[hash]',
  bundle: true,
  splitting: true,
  format: 'esm',
  platform: 'node',
  // Some packages are written for `require`, which modules don't have.
  banner: { js: "import { createRequire } from 'node:module';const require = createRequire(import.meta.url);" },
  // Before 'main', whose form may load its parts in a way that can't be bundled.
  mainFields: ['module', 'main'],
  target: 'node20.19',
  logLevel: 'warning',
}

/** @param {typeof import('esbuild')} esbuild */
function buildPrograms(esbuild) {
  return esbuild.build({ ...FOR_NODE, entryPoints: PROGRAMS, outdir: made, metafile: true })
}

const DEMO = 'ui/fixtures/demo.json'

/**
 * Stores the analysis of the sample repository: the page shows all its views with it to those who work on them. That
 * takes seconds, so the last one stays until the code that makes it changes, and with it the names of its files.
 *
 * @param {{ metafile: import('esbuild').Metafile }} programs
 */
function storeDemo({ metafile }) {
  const makers = ['src/cli/commands/demo.ts', 'src/cli/commands/analyze.ts']
  const from = Object.entries(metafile.outputs)
    .flatMap(([file, { entryPoint = '' }]) => (makers.includes(entryPoint) ? file.slice(file.lastIndexOf('/')) : []))
    .join()
  const stamp = `${DEMO}.${STAMP}`
  const isKept = existsSync(join(dist, stamp)) && readFileSync(join(dist, stamp), 'utf8') === from
  const demo = isKept ? readFileSync(join(dist, DEMO)) : analyzeDemo()
  mkdirSync(join(made, 'ui/fixtures'), { recursive: true })
  writeFileSync(join(made, DEMO), demo)
  writeFileSync(join(made, stamp), from)
}

function analyzeDemo() {
  const scratch = mkdtempSync(join(tmpdir(), 'quillmap-demo-'))
  const run = (/** @type {string} */ command) =>
    execFileSync(process.execPath, [join(made, 'bin/quillmap.js'), command, 'acme-shop'], {
      cwd: scratch,
      encoding: 'utf8',
      env: { ...process.env, QUILLMAP_HOME: join(scratch, 'home') },
    })
  try {
    run('demo')
    const { repoPath: _, ...analysis } = JSON.parse(run('analyze'))
    return JSON.stringify(analysis)
  } finally {
    rmSync(scratch, { recursive: true, force: true })
  }
}

/** @param {typeof import('esbuild')} esbuild */
async function buildDesktop(esbuild) {
  // The shell is there when the app runs, and the browser's driver when a test does.
  const external = ['electron', 'playwright-core']
  await Promise.all([
    esbuild.build({ ...FOR_NODE, entryPoints: DESKTOP_PROGRAMS, outdir: desktopMade, external }),
    // The page's side of the bridge is loaded into a sandbox, which knows no modules.
    esbuild.build({
      entryPoints: { bridge: 'desktop/bridge.ts' },
      outdir: desktopMade,
      outExtension: { '.js': '.cjs' },
      bundle: true,
      format: 'cjs',
      external,
      logLevel: 'warning',
    }),
  ])
}

/** @param {typeof import('esbuild')} esbuild */
async function buildPage(esbuild) {
  const ui = join(made, 'ui')
  /** @type {import('esbuild').BuildOptions} */
  const common = { bundle: true, minify: true, logLevel: 'warning', target: ['chrome123', 'safari17.5'] }
  const [styles] = await Promise.all([
    esbuild.build({ ...common, entryPoints: [join(root, 'ui/styles/page.css')], external: ['fonts/*'], write: false }),
    esbuild.build({
      ...common,
      entryPoints: { app: join(root, 'ui/main.ts') },
      outdir: ui,
      format: 'esm',
      sourcemap: true,
    }),
  ])
  const markup = readFileSync(join(root, 'ui/index.html'), 'utf8')
  for (const text of ['<style></style>', ...PLACEHOLDERS]) {
    if (!markup.includes(text)) throw new Error(`ui/index.html must hold ${text}`)
  }
  writeFileSync(
    join(ui, 'index.html'),
    markup.replace('<style></style>', () => `<style>${styles.outputFiles[0]?.text ?? ''}</style>`),
  )
  mkdirSync(join(ui, 'fonts'), { recursive: true })
  for (const [name, file] of Object.entries(FONTS)) cpSync(require.resolve(file), join(ui, 'fonts', name))
}

/** A text that changes when any source does: a look at every file's time costs a few milliseconds. */
function sources() {
  let files = 0
  let newest = 0
  const visit = (/** @type {string} */ path) => {
    const info = statSync(path)
    newest = Math.max(newest, info.mtimeMs)
    files++
    if (info.isDirectory()) for (const name of readdirSync(path)) visit(join(path, name))
  }
  // What is built there would make itself stale.
  const desktop = readdirSync(join(root, 'desktop')).filter((name) => name !== 'dist')
  const written = ['bin', 'common', 'src', 'ui', 'test/support/stand-in', 'scripts', 'package-lock.json']
  for (const path of [...written, ...desktop.map((name) => join('desktop', name))]) visit(join(root, path))
  return `${files} files, the newest from ${newest}`
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build()
