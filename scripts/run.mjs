// Runs a script written in TypeScript: `node scripts/run.mjs scripts/bench.ts`.
import { basename, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildIfStale } from './build.mjs'
import { preparePackages, root } from './setup.mjs'

preparePackages()
const [script = '', ...args] = process.argv.slice(2)
await buildIfStale()

const esbuild = await import('esbuild')
const outdir = join(root, 'node_modules/.cache/quillmap')
await esbuild.build({
  entryPoints: [script],
  outdir,
  outExtension: { '.js': '.mjs' },
  bundle: true,
  format: 'esm',
  platform: 'node',
  packages: 'external',
  logLevel: 'warning',
})
await esbuild.stop()

process.argv.splice(1, Infinity, script, ...args)
await import(pathToFileURL(join(outdir, `${basename(script, '.ts')}.mjs`)).href)
