// `node scripts/run.mjs scripts/text-costs.ts <commit> [closed]`: counts the model requests for the AI texts while a
// user repeats the change of a commit: edits its files, reviews and fixes them, commits and merges. It takes 13
// minutes, because it waits as a user would. With "closed", no page is open.
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import os, { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { groupBy } from '../common/group-by.ts'
import { PKG_ROOT } from '../src/base/state/home.ts'
import { serve } from '../src/server/server.ts'
import { playModelsOn } from '../test/support/services/models.ts'
import { openServices } from '../test/support/services/services.ts'
import { launchChromium } from './chromium.ts'

const BETWEEN_SAVES_MS = 12_000
const AT_REST_MS = 180_000
const ANSWER_MS = 4000
/** The number of files that are edited again after the review. */
const MENDED = 3

// Pretend that the machine is idle, because the engine postpones its checks on a busy one.
os.loadavg = () => [0, 0, 0]
syncBuiltinESMExports()

const [, , commit = 'HEAD', mode] = process.argv
const folder = mkdtempSync(join(tmpdir(), 'quillmap-costs-'))
const repo = join(folder, 'app')
process.env.QUILLMAP_HOME = join(folder, 'home')

const git = (...args: string[]) => execFileSync('git', ['-C', repo, ...args], { encoding: 'utf8', maxBuffer: 2 ** 28 })
execFileSync('git', ['clone', '--quiet', '--no-checkout', PKG_ROOT, repo])
git('config', 'user.name', 'Ann')
git('config', 'user.email', 'ann@example.com')
const changed = git('diff', '--name-only', '--no-renames', '--diff-filter=AM', `${commit}^`, commit).trim().split('\n')
const texts = changed.map((path) => git('show', `${commit}:${path}`))
git('switch', '--quiet', '--force-create', 'main', `${commit}^`)
git('remote', 'remove', 'origin')
git('switch', '--quiet', '--create', 'change')

const services = await openServices()
const models = playModelsOn(services)
Object.assign(process.env, models.env)
const held = models.hold()
const answers = setInterval(() => {
  const { length } = held.waiting
  if (length > 0) setTimeout(() => held.letGo(length), ANSWER_MS)
}, ANSWER_MS)

let told = 0
/** Prints the requests since the last step, and how many of them were exact repetitions. */
function tell(step: string, since = told): void {
  const all = models.asked.map(({ prompt }) => prompt)
  const asked = models.asked.slice(since)
  const again = asked.filter(({ prompt }, at) => all.indexOf(prompt) < since + at).length
  const kinds = [...groupBy(asked, ({ shape }) => shape)].map(([shape, { length }]) => `${shape} ${length}`)
  const characters = asked.reduce((sum, { prompt }) => sum + prompt.length, 0)
  console.error(
    `${step}: ${asked.length} requests, ${characters} characters, ${again} of them again · ${kinds.join(', ')}`,
  )
  told = all.length
}

const engine = serve({ repos: [repo], port: 0 })
const browser = mode === 'closed' ? undefined : await launchChromium()
try {
  const url = `http://localhost:${await engine.ready}`
  const page = await browser?.newPage()
  await page?.goto(url)
  const save = async (at: number, more = '') => {
    const file = join(repo, changed[at]!)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, texts[at]! + more)
    await sleep(BETWEEN_SAVES_MS)
  }

  for (const at of changed.keys()) await save(at)
  tell(`${changed.length} files edited`)
  await sleep(AT_REST_MS)
  tell('at rest')
  const [change] = (await changesOf(url)) as { id: string }[]
  if (page && change) {
    for (const path of ['walk-plan', 'walkthrough']) await ask(url, `/api/${path}?s=${change.id}&go=1`)
    await sleep(ANSWER_MS * 4)
    tell('walked through')
  }
  for (let at = 0; at < MENDED; at++) await save(at, `// Seen ${at}.\nexport const seen${at} = ${at}\n`)
  tell(`${MENDED} files mended`)
  await sleep(AT_REST_MS)
  tell('at rest again')
  git('add', '--all')
  git('commit', '--quiet', '--message', 'Make the change')
  await sleep(AT_REST_MS)
  tell('committed')
  git('switch', '--quiet', 'main')
  git('merge', '--quiet', '--no-ff', '--message', 'Merge it', 'change')
  await sleep(BETWEEN_SAVES_MS * 2)
  tell('merged')
  tell('In all', 0)
} finally {
  clearInterval(answers)
  await browser?.close()
  await engine.close()
  services.close()
  rmSync(folder, { recursive: true, force: true })
}

async function ask(url: string, path: string): Promise<unknown> {
  const answer = await fetch(url + path, { headers: { 'x-quillmap-token': engine.token } })
  return answer.json()
}

async function changesOf(url: string): Promise<object[]> {
  return ((await ask(url, '/api/sessions')) as { sessions: object[] }).sessions
}
