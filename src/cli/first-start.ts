import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { changeRepos, loadRepos } from '../work/change/work-state.ts'
import { readArgs } from './arguments/args.ts'
import { createDemo } from './commands/demo.ts'

/**
 * Returns the arguments to start `quillmap` with from a fresh checkout. Users without a repository get a sample one in
 * `folder`, which is watched until they name their own.
 */
export function firstStart(args: readonly string[], folder: string, npmPort = process.env.npm_config_port): string[] {
  const own = withPort(args, npmPort).filter((arg) => arg !== '--open')
  const { command, rest } = readArgs(['up', ...own], {})
  // With --help or --version, nothing starts.
  if (command !== 'up') return own
  const repos: string[] = []
  const sample = sampleFolder(join(folder, 'quillmap-demo'))
  if (rest.length > 0) {
    if (loadRepos().includes(sample)) changeRepos((saved) => saved.filter((repo) => repo !== sample))
  } else if (!loadRepos().some((repo) => existsSync(repo))) {
    if (!existsSync(sample)) {
      console.log(`Made a sample repository to try Quillo on: ${createDemo(sample)}`)
      console.log('Edit a file there, and the change shows up in the page.')
    }
    repos.push(sample)
  }
  return ['up', ...repos, ...own, '--open']
}

/**
 * Adds the port of `npm start --port 5260`. Without another "--", npm takes the option itself and passes it on as a variable,
 * whose value is "true" if the number is still among the arguments.
 */
function withPort(args: readonly string[], npmPort: string | undefined): readonly string[] {
  const port = npmPort === 'true' ? args.find((arg) => /^\d+$/.test(arg)) : npmPort
  return port ? ['--port', port, ...args.filter((arg) => arg !== port)] : args
}

/** Returns the sample's folder, with a number appended if something else has its name. */
function sampleFolder(wanted: string): string {
  let folder = wanted
  for (let n = 2; existsSync(folder) && !existsSync(join(folder, '.git')); n++) folder = `${wanted}-${n}`
  return folder
}
