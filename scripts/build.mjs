// Writes the command line, the worker, the diagnostics module and the page to dist/, and the desktop app to
// desktop/dist/. `buildIfStale()` builds only if the sources have changed.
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
import { preparePackages, root } from './setup.mjs'

const dist = join(root, 'dist')
const desktopDist = join(root, 'desktop/dist')
/** The output folder until the build is complete. Each process has its own, because several may build at once. */
const made = join(root, 'node_modules/.cache/quillmap', `dist-${process.pid}`)
const desktopMade = `${made}-desktop`
const STAMP = 'built-from'
const require = createRequire(import.meta.url)

/** The programs that are started with Node, by their path in dist/. */
const PROGRAMS = {
  // Our entries in the agents' settings are recognized by the product name in this path.
  'bin/quillmap': 'bin/quillmap.ts',
  'src/analysis-worker': 'src/work/queue/analysis-worker.ts',
  'src/diagnostics': 'src/account/diagnostics.ts',
  'src/first-start': 'src/cli/first-start.ts',
  'src/browser-holder': 'src/browser/holder/holder.ts',
}

/** The programs of the desktop app, by their name in desktop/dist/. */
const DESKTOP_PROGRAMS = {
  main: 'desktop/main.ts',
  // The app with a fake Electron, for tests.
  'stand-in': 'test/support/stand-in/main.ts',
}

const FONTS = {
  'inter.woff2': '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2',
  'jetbrains-mono-400.woff2': '@fontsource/jetbrains-mono/files/jetbrains-mono-latin-400-normal.woff2',
  'jetbrains-mono-500.woff2': '@fontsource/jetbrains-mono/files/jetbrains-mono-latin-500-normal.woff2',
}

/** The export replaces exactly these texts with its data and the page's script. */
const PLACEHOLDERS = ['<script id="quillmap-data"></script>', '<script type="module" src="app.js"></script>']

export async function build() {
  const esbuild = await import('esbuild')
  // Read this first, so that a file saved during the build makes the result stale.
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
    // Otherwise, esbuild's process runs as long as the engine, which `npm start` runs in this process.
    await esbuild.stop()
  }
  writeFileSync(join(made, STAMP), from)
  putInPlace(desktopMade, desktopDist)
  putInPlace(made, dist)
}

/**
 * Replaces the previous build once the new one is complete, so that a running engine keeps its page if a build fails.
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
      // Another process has replaced or removed the build in the meantime.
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
 * Splitting puts the code of each command into its own files, so that a command loads only what it needs.
 *
 * @type {import('esbuild').BuildOptions}
 */
const FOR_NODE = {
  chunkNames: 'chunks/[name]-[hash]',
  bundle: true,
  splitting: true,
  format: 'esm',
  platform: 'node',
  // Some packages use `require`, which doesn't exist in ES modules.
  banner: { js: "import { createRequire } from 'node:module';const require = createRequire(import.meta.url);" },
  // Prefer 'module' to 'main', which may load code in a way that can't be bundled.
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
 * Stores the analysis of the sample repository, with which developers can see all views of the page. This takes
 * seconds, so the last one is reused until the code that creates it changes, and with it the hashes in its file names.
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
  // Electron is available when the app runs, and playwright-core when a test runs.
  const external = ['electron', 'playwright-core']
  await Promise.all([
    esbuild.build({ ...FOR_NODE, entryPoints: DESKTOP_PROGRAMS, outdir: desktopMade, external }),
    // The bridge runs in a sandbox, which doesn't support ES modules.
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

/** Returns a text that changes with any source file. Checking the times of all files takes only a few milliseconds. */
function sources() {
  let files = 0
  let newest = 0
  const visit = (/** @type {string} */ path) => {
    const info = statSync(path)
    newest = Math.max(newest, info.mtimeMs)
    files++
    if (info.isDirectory()) for (const name of readdirSync(path)) visit(join(path, name))
  }
  // Leave out the output, because each build would make itself stale.
  const desktop = readdirSync(join(root, 'desktop')).filter((name) => name !== 'dist')
  const written = ['bin', 'common', 'src', 'ui', 'test/support/stand-in', 'scripts', 'package-lock.json']
  for (const path of [...written, ...desktop.map((name) => join('desktop', name))]) visit(join(root, path))
  return `${files} files, the newest from ${newest}`
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  preparePackages({ onlyToRun: true })
  await build()
}
