import { spawnSync } from 'node:child_process'
import { BUNDLE_ID } from '../../../common/build-settings.ts'
import type { Shell } from '../../../desktop/shell/shell.ts'
import type { StandInFacts } from './facts.ts'

type Ran = Awaited<ReturnType<Shell['tool']>>

/** Simulates tools of macOS. Archives are really unpacked; signatures come from the facts. */
export async function runTool(facts: StandInFacts, program: string, path: string, args: string[]): Promise<Ran> {
  const name = path.split('/').at(-1)
  if (name === 'ditto') return unpack(args)
  const bundle = args.at(-1) ?? ''
  const signature = program.startsWith(`${bundle}/`) ? facts.signature : (facts.updateSignature ?? facts.signature)
  if (name === 'spctl') return signature?.refused ? failed(`${bundle}: ${signature.refused}`) : DONE
  if (name !== 'codesign') return failed(`There is no ${path} here.`)
  if (!signature) return failed(`${bundle}: code object is not signed at all`)
  if (args.includes('--verify')) return signature.broken ? failed(signature.broken) : DONE
  const { identifier = BUNDLE_ID, team = 'not set' } = signature
  return { ...DONE, err: `Executable=${bundle}\nIdentifier=${identifier}\nTeamIdentifier=${team}\n` }
}

const DONE: Ran = { status: 0, out: '', err: '' }
const failed = (err: string): Ran => ({ status: 1, out: '', err: `${err}\n` })

function unpack(args: string[]): Ran {
  const [archive = '', folder = ''] = args.filter((arg) => !arg.startsWith('-'))
  const { status, stdout, stderr, error } = spawnSync('unzip', ['-q', archive, '-d', folder], { encoding: 'utf8' })
  return error ? failed(error.message) : { status: status ?? 1, out: stdout, err: stderr }
}
