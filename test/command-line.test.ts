import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { SavedAnalysis, SavedWorkspace } from '../common/records/saved-page.ts'
import { Account } from '../src/account/sign-in/account.ts'
import { SELF_PATH } from '../src/agents/connect/launcher.ts'
import { runProgram } from '../src/base/programs/programs.ts'
import { readComments } from '../src/comments/comment-file.ts'
import { add } from '../src/comments/comments.ts'
import { startEngine } from './support/engine.ts'
import { playProgram } from './support/programs.ts'
import { commitAll, runGit, scratchFolder, scratchHome, scratchRepo, writeFiles } from './support/scratch.ts'
import { playAccountBackend } from './support/services/account-backend.ts'

/** Runs the built program and returns its output. */
async function quillmap(cwd: string, ...args: string[]): Promise<string> {
  const { stdout, stderr } = await runProgram(process.execPath, [SELF_PATH, ...args], { cwd })
  return stdout + stderr
}

/** Returns the data in an exported page. */
function dataOf<T>(file: string): T {
  const [, data = ''] = /window\.__QUILLMAP__ = (.*);<\/script>/.exec(readFileSync(file, 'utf8')) ?? []
  return JSON.parse(data) as T
}

test('exports a change or a whole repository without paths and secrets, and without waiting for other programs', async () => {
  const home = scratchHome()
  playProgram('gh', 'setTimeout(() => {}, 50_000)')
  const repo = scratchRepo({ 'a.ts': 'export const a = 1\n' })
  runGit(repo, 'checkout', '--quiet', '-b', 'next')
  writeFiles(repo, { 'a.ts': 'export const a = 2\n' })
  add(repo, { text: 'Why two?', to: 'claude:1234', target: { file: '.env', line: 1, code: 'TOKEN=hunter2' } })
  const key = `ghp_${'a1B2'.repeat(9)}`
  writeFiles(repo, { '.env': 'TOKEN=hunter2\n', 'b.ts': `connect('${key}')\n` })
  const out = scratchFolder()
  const [one, all] = [join(out, 'one.html'), join(out, 'all.html')]

  expect(await quillmap(repo, 'export', '--out', one)).toBe(`wrote ${one}\n`)
  expect(dataOf<SavedAnalysis>(one)).toMatchObject({ repoPath: repo, comments: [{ text: 'Why two?' }] })
  expect(dataOf<SavedAnalysis>(one).files.map(({ path }) => path)).toContain('.env')

  // More changes than the engine analyzes without a request.
  for (const name of ['b', 'c', 'd', 'e', 'f']) {
    const worktree = join(repo, '.wt', name)
    runGit(repo, 'worktree', 'add', '--quiet', worktree)
    writeFiles(worktree, { 'a.ts': name })
  }
  const started = Date.now()
  const said = await quillmap(repo, 'export', '--workspace', '--agents', 'next=Codex,=x,y=', '--out', all)
  expect(said).toBe(`wrote ${all} (6 sessions)\n`)
  expect(Date.now() - started).toBeLessThan(40_000)
  const saved = dataOf<SavedWorkspace>(all).sessions
  expect(saved.filter((each) => each.older || !each.analysis)).toEqual([])
  const work = saved.find(({ branch }) => branch === 'next')
  expect(work).toMatchObject({ branch: 'next', agent: 'Codex', comments: [{ text: 'Why two?' }] })
  expect(work?.analysis).toHaveProperty('files.length', 3)
  expect(readFileSync(all, 'utf8')).not.toContain(repo)
  for (const secret of ['hunter2', key, 'claude:1234'])
    expect([one, all].filter((file) => readFileSync(file, 'utf8').includes(secret))).toEqual([])
  expect(existsSync(join(home, '.quillmap/analyses'))).toBe(false)
})

test('keeps its own files out of the change in the current folder', async () => {
  scratchHome()
  const repo = scratchRepo({ 'a.ts': '' })
  const folder = join(repo, 'src')
  writeFiles(folder, { 'b.ts': '' })
  for (const command of ['export', 'demo', 'diagnostics']) await quillmap(folder, command)
  expect(readdirSync(folder)).toHaveLength(4)
  expect(runGit(repo, 'status', '--porcelain', '--untracked-files=all')).toBe('?? src/b.ts\n')
})

test('explains in one sentence what the user can fix', async () => {
  const home = scratchHome()
  const repo = scratchRepo({ a: '' })
  const folder = scratchFolder()
  writeFiles(home, { taken: '' })
  const noRepo = `Quillo can't use ${folder}: not a git repository (or any of the parent directories): .git\n`
  expect(await quillmap(folder, 'comments')).toBe(noRepo)
  expect(await quillmap(repo, 'share', '--image', 'missing.png')).toBe("missing.png isn't there.\n")
  expect(await quillmap(repo, 'export', '--base', 'nope')).toBe('"nope" doesn\'t name a commit.\n')
  expect(await quillmap(repo, 'diagnostics', join(home, 'taken'))).toMatch(/^EEXIST[^\n]+\n$/)
  expect(await quillmap(repo, '--version')).toMatch(/^\d+\.\d+\.\d+\n$/)
  expect(await quillmap(repo, 'up', '--help')).toMatch(/^Quillo — /)
  expect(await quillmap(repo, 'exprot')).toBe('Quillo has no command "exprot". `quillmap help` lists them.\n')
  const { id } = add(repo, { text: 'Why?' })
  const usage = 'Usage: quillmap resolve <id> [repo] [--note "..."]'
  for (const option of ['--message', '--notes', '-note'])
    expect(await quillmap(repo, 'resolve', id, option, 'So')).toBe(
      `\`quillmap resolve\` has no option ${option}. ${usage}\n`,
    )
  expect(readComments(repo)).toMatchObject([{ status: 'open' }])
  expect(await quillmap(repo, '--opne')).toMatch(/^`quillmap up` has no option --opne\. /)
  writeFiles(home, { '.claude/settings.json': '{' })
  expect(await quillmap(repo, 'hooks', '--install', 'claude')).toMatch(/^[^\n]+settings\.json[^\n]+\n$/)
  vi.stubEnv('QUILLMAP_HOME', join(home, 'taken'))
  expect(await quillmap(repo, 'add')).toMatch(/^Couldn't make the lock file [^\n]+\n$/)
})

test('prints nothing that controls the terminal', async () => {
  const repo = scratchRepo({ a: '' })
  const { id } = add(repo, { text: 'Red\x1b[31m\x07 alert\r\x9b2J\tand\nmore' })
  expect(await quillmap(repo, 'resolve', id)).toBe(`resolved [${id}] Red alert\tand\nmore\n`)
  expect(await quillmap(repo, '\x1b]0;title\x07exprot')).toMatch('Quillo has no command "exprot".')
})

test('checks out a branch for review, and says where to open it', async () => {
  const home = scratchHome()
  const colleague = scratchRepo({ a: 'a' })
  runGit(colleague, 'branch', 'empty')
  runGit(colleague, 'switch', '--quiet', '--create', 'feature/pay')
  commitAll(colleague, { b: 'b' })
  runGit(colleague, 'switch', '--quiet', 'main')
  const own = join(scratchFolder(), 'app')
  runGit(colleague, 'clone', '--quiet', colleague, own)
  const ready = /^Fetching feature\/pay…\nReady: feature\/pay \([0-9a-f]{8}\)\n {2}checked out in .*\n/
  const alone = await quillmap(own, 'review', 'feature/pay')
  expect(alone).toMatch(ready)
  const advice = /Start the app with `quillmap up --open` to review it\.\n$/
  expect(alone).toMatch(advice)

  const { url, tracker } = await startEngine({ repos: [own] })
  await quillmap(colleague, 'add')
  expect(tracker.repos).toEqual([own, colleague])
  expect(await quillmap(own, 'review', 'feature/pay')).toMatch(`Open ${url} — it has its own tab.\n`)
  expect(await quillmap(own, 'review', 'none')).toMatch(/^Fetching none…\n[^\n]+\n$/)
  const nothing = 'Nothing to review: empty has no changes against main.'
  expect(await quillmap(own, 'review', 'empty')).toBe(`Fetching empty…\n${nothing}\n`)
  expect(runGit(own, 'worktree', 'list').trim().split('\n')).toHaveLength(2)
  const other = { port: Number(new URL(url).port), token: 'another', pid: process.pid }
  writeFiles(home, { '.quillmap/server.json': JSON.stringify(other) })
  expect(await quillmap(own, 'review', 'feature/pay')).toMatch(advice)
})

test('prints who is signed in, even if the backend is unavailable', async () => {
  const folder = scratchHome()
  const backend = await playAccountBackend()
  vi.stubEnv('QUILLMAP_SUPABASE_URL', backend.url)
  vi.stubEnv('QUILLMAP_SUPABASE_KEY', backend.key)
  expect(await quillmap(folder, 'account')).toBe('Not signed in. Open Quillo to sign in.\n')
  const email = 'ada@example.com'
  const account = new Account()
  await account.requestCode({ email, mode: 'signup', firstName: 'Ada', lastName: 'Lovelace', redirectTo: '' })
  await account.verify(email, backend.mail.code)
  expect(await quillmap(folder, 'account')).toBe(`Ada Lovelace <${email}>\n`)
  backend.trouble('/rest/v1/profiles', { status: 500 })
  expect(await quillmap(folder, 'account')).toBe(
    `Ada Lovelace <${email}>\n(offline: this is the last state Quillo saw)\n`,
  )
})
