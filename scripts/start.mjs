// `npm start`: installs and builds what is stale, then runs Quillo in this process.
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { preparePackages, root } from './setup.mjs'

preparePackages({ onlyToRun: true })
const { buildIfStale } = await import('./build.mjs')
await buildIfStale()

// npm changes to the project's folder, but the user's paths are relative to the folder where they ran it.
if (process.env.INIT_CWD) process.chdir(process.env.INIT_CWD)
const program = join(root, 'dist/bin/quillmap.js')
const { firstStart } = await import(pathToFileURL(join(root, 'dist/src/first-start.js')).href)
process.argv.splice(1, Infinity, program, ...firstStart(process.argv.slice(2), root))
await import(pathToFileURL(program).href)
