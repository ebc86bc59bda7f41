import { suggestProfile } from '../../analysis/atlas/suggest-profile.ts'
import { profileName, profileSource } from '../../analysis/rules/config.ts'
import { home } from '../../base/state/home.ts'
import { writeJson } from '../../base/state/json-file.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'

export function profile(args: Args): void {
  console.log(propose(repoArg(args), args.flags.has('save')))
}

/** Returns a description of the suggested profile, and saves the profile if requested. */
function propose(repo: string, save: boolean): string {
  const source = profileSource(repo)
  if (source) return `This repo already has a profile: ${source}`
  const suggested = suggestProfile(repo)
  if (!suggested) return 'Nothing specific found; the built-in rules already fit this codebase.'

  const noticed = ['What Quillo noticed:', ...suggested.reasons.map((reason) => `  - ${reason}`), ''].join('\n')
  if (!save) return `${noticed}\n${JSON.stringify(suggested.profile, null, 2)}\n\nRun with --save to use it.`
  const file = home('profiles', `${profileName(repo)}.json`)
  writeJson(file, suggested.profile, { indent: 2 })
  return `${noticed}\nSaved to ${file}. Restart \`quillmap up\` (or use the Codebase tab) to analyze with it.`
}
