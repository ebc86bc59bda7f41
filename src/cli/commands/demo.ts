import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { quote } from '../../agents/connect/launcher.ts'
import { refusing } from '../../base/refusal.ts'
import { gitSync } from '../../git/run/run-git.ts'
import { ignoreInGit } from '../../git/worktree/own-folder.ts'
import type { Args } from '../arguments/args.ts'
import { DEMO_BASE, DEMO_BRANCH } from './demo-files.ts'

/** Local settings, so that the user's global ones can't change or prevent the two commits. */
const SETTINGS = {
  'user.name': 'Robin Vale',
  'user.email': 'robin@acme-shop.example',
  'commit.gpgsign': 'false',
  'core.hooksPath': '/dev/null',
  'core.attributesFile': '/dev/null',
  'core.autocrlf': 'false',
}

const DEFAULT_FOLDER = 'quillmap-demo'

export async function demo({ rest: [dir] }: Args): Promise<void> {
  const folder = await refusing(() => createDemo(dir ?? DEFAULT_FOLDER))
  if (!dir) ignoreInGit('.', `${DEFAULT_FOLDER}/`)
  console.log(`Created a sample shop app with a feature branch (feature/gift-cards) in ${folder}\n`)
  console.log(`  quillmap up ${quote(relative(process.cwd(), folder) || '.')} --open\n`)
}

/** Creates the sample repository in a new or empty folder. Returns the folder's absolute path. */
export function createDemo(dir: string): string {
  const folder = resolve(dir)
  if (existsSync(folder) && readdirSync(folder).length > 0) {
    throw new Error(`${folder} already exists and isn't empty.`)
  }
  mkdirSync(folder, { recursive: true })
  gitSync(folder, ['init', '-q', '-b', 'main'])
  for (const [name, value] of Object.entries(SETTINGS)) gitSync(folder, ['config', name, value])
  commit(folder, DEMO_BASE, 'Orders: place and look up orders')
  gitSync(folder, ['checkout', '-q', '-b', 'feature/gift-cards'])
  commit(folder, DEMO_BRANCH, 'Gift cards: redeem a card against an order')
  return folder
}

function commit(folder: string, files: Readonly<Record<string, string>>, message: string): void {
  for (const [path, text] of Object.entries(files)) {
    const file = join(folder, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
  // Some users ignore files such as AGENTS.md globally.
  gitSync(folder, ['add', '--force', '.'])
  gitSync(folder, ['commit', '-q', '-m', message])
}
