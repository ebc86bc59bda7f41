import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { loadRepos } from '../work/work-state.ts'
import { readArgs } from './args.ts'
import { createDemo } from './demo.ts'

/**
 * The arguments with which `quillmap` opens from a fresh checkout. Someone who neither names a repository nor watches
 * one that is still there gets a sample repository, made inside `folder`.
 */
export function firstStart(args: readonly string[], folder: string): string[] {
  // `--open` goes last and only there: in front of a folder it would take the folder as its value.
  const own = args.filter((arg) => arg !== '--open')
  const repos: string[] = []
  if (readArgs(['up', ...own], {}).rest.length === 0 && !loadRepos().some((repo) => existsSync(repo))) {
    const demo = createDemo(freeFolder(join(folder, 'quillmap-demo')))
    console.log(`Made a sample repository to try Quillo on: ${demo}`)
    console.log('Edit a file there, and the change shows up in the page.')
    repos.push(demo)
  }
  return ['up', ...repos, ...own, '--open']
}

function freeFolder(wanted: string): string {
  let folder = wanted
  for (let n = 2; existsSync(folder); n++) folder = `${wanted}-${n}`
  return folder
}
