import { execFileSync, spawn } from 'node:child_process'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import type { Comment } from '../common/records/comments.ts'
import type { ChangesReply } from '../common/records/work.ts'
import { PKG_ROOT } from '../src/base/state/home.ts'
import { readComments } from '../src/comments/comment-file.ts'
import { storeTranscript } from './support/agents/agents.ts'
import { claudeInput, codexInput } from './support/agents/hook-inputs.ts'
import { startEngine } from './support/engine.ts'
import { openPage } from './support/page/page.ts'
import { runGit, scratchRepo, writeFiles } from './support/scratch.ts'

const PATIENCE = { timeout: 20_000, interval: 50 }
const PROGRAM = join(PKG_ROOT, 'dist/bin/quillmap.js')

const quillmap = (cwd: string, ...args: string[]) =>
  execFileSync(process.execPath, [PROGRAM, ...args], { cwd, encoding: 'utf8' })

/** Runs an agent's hook and returns its output, which the agent reads. Empty if the engine answers too late. */
async function hook(kind: string, event: object, env: Record<string, string> = {}): Promise<string> {
  const program = spawn(process.execPath, [PROGRAM, 'hook', kind], {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: { ...process.env, ...env },
  })
  program.stdin.end(JSON.stringify(event))
  return text(program.stdout)
}

test("sends a comment with the agent's next step, and returns its answer with the files it changed", async () => {
  const repo = scratchRepo({ 'cart.ts': 'export const tax = 1\n', 'notes.md': 'Notes\n' })
  writeFiles(repo, { 'cart.ts': 'export const tax = 2\n' })
  const engine = await startEngine({ repos: [repo] })
  const listed = async () => ((await engine.call('/api/sessions'))[1] as ChangesReply).sessions
  await expect.poll(listed, PATIENCE).toMatchObject([{ version: 1 }])
  const [change] = await listed()
  const comments = async () => (await engine.call(`/api/comments?s=${change!.id}`))[1] as Comment[]

  const talk = { sessionId: 'one', cwd: repo, transcript: storeTranscript('claude', 'one', { worktree: repo }) }
  expect(await hook('claude', claudeInput(talk, 'UserPromptSubmit'))).toBe('')
  const target = { file: 'cart.ts', line: 1 }
  const [, added] = await engine.call(`/api/comments?s=${change!.id}`, { text: 'Why 2?', target })
  const { id } = added as Comment
  expect(quillmap(repo, 'comments')).toContain(`## [${id}] cart.ts:1`)

  const step = claudeInput(talk, 'PostToolUse')
  let output = ''
  await expect.poll(async () => (output = await hook('claude', step)), PATIENCE).not.toBe('')
  const { hookSpecificOutput } = JSON.parse(output)
  expect(hookSpecificOutput).toEqual({ hookEventName: 'PostToolUse', additionalContext: expect.stringContaining(id) })
  expect(await hook('claude', step)).toBe('')
  await expect.poll(() => readComments(repo), PATIENCE).toMatchObject([{ baseline: { 'cart.ts': expect.any(String) } }])

  writeFiles(repo, { 'cart.ts': 'export const tax = 3\n', 'notes.md': 'Notes\nTax is 3.\n' })
  expect(quillmap(repo, 'resolve', id, '--note', 'It is 3 now')).toBe(`resolved [${id}] Why 2?\n`)
  const changes = [
    { file: 'cart.ts', added: 1, removed: 1 },
    { file: 'notes.md', added: 1, removed: 0 },
  ]
  await expect
    .poll(comments, PATIENCE)
    .toMatchObject([
      { status: 'resolved', resolvedBy: 'agent', unseen: true, turns: [{ text: 'It is 3 now', changes }] },
    ])
  expect(quillmap(repo, 'comments')).toContain('No open review comments.')
})

test('gives each comment to the conversation that has made the change, also when the next task begins', async () => {
  const repo = scratchRepo({ 'cart.ts': 'export const tax = 1\n' })
  writeFiles(repo, { 'cart.ts': 'export const tax = 2\n' })
  const engine = await startEngine({ repos: [repo] })
  const change = async () => ((await engine.call('/api/sessions'))[1] as ChangesReply).sessions[0]
  await expect.poll(change, PATIENCE).toMatchObject({ version: 1 })
  const comment = async (text: string) => {
    const [, added] = await engine.call(`/api/comments?s=${(await change())!.id}`, { text })
    return (added as Comment).id
  }
  const talk = (kind: 'claude' | 'codex', sessionId: string) => {
    return { sessionId, cwd: repo, transcript: storeTranscript(kind, sessionId, { worktree: repo }) }
  }
  const edits = { tool_name: 'Write', tool_input: { file_path: join(repo, 'cart.ts') } }
  const [maker, reader, script, next] = [
    talk('claude', 'maker'),
    talk('codex', 'reader'),
    talk('claude', 'script'),
    talk('claude', 'next'),
  ]

  await hook('claude', claudeInput(maker, 'PostToolUse', edits))
  await hook('codex', codexInput(reader, 'PostToolUse'))
  const agents = [{ sessionId: 'maker' }, { sessionId: 'reader' }]
  await expect.poll(change, PATIENCE).toMatchObject({ agent: 'Claude Code', agents })
  const first = await comment('Why 2?')
  const byScript = { CLAUDE_CODE_ENTRYPOINT: 'sdk-cli' }
  expect(await hook('claude', claudeInput(script, 'UserPromptSubmit'), byScript)).toBe('')
  expect(await hook('codex', codexInput(reader, 'Stop'))).toBe('{}')
  await expect.poll(() => hook('claude', claudeInput(maker, 'PostToolUse')), PATIENCE).toContain(first)

  const before = await change()
  runGit(repo, 'commit', '-qam', 'Raise the tax')
  runGit(repo, 'switch', '-qc', 'next', 'HEAD~')
  writeFiles(repo, { 'cart.ts': 'export const tax = 1\nexport const currency = "EUR"\n' })
  await hook('claude', claudeInput(next, 'PostToolUse', edits))
  const agentsOfNext = async () => {
    // On a busy machine, only changes on screen are analyzed soon.
    await engine.call(`/api/analysis?s=${before!.id}`)
    const now = await change()
    return now?.change === before!.change ? [] : now?.agents
  }
  await expect.poll(agentsOfNext, PATIENCE).toMatchObject([{ sessionId: 'next' }, {}, {}])
  const second = await comment('Why EUR?')
  expect(await hook('claude', claudeInput(maker, 'PostToolUse'))).toBe('')
  expect(quillmap(repo, 'resolve', first, '--note', 'As agreed')).toContain(`resolved [${first}]`)
  await expect.poll(() => hook('claude', claudeInput(next, 'PostToolUse')), PATIENCE).toContain(second)
})

test('shows an answer below the line of its question, and marks it as read', async () => {
  const repo = scratchRepo({ 'cart.ts': 'export const tax = 1\n' })
  writeFiles(repo, { 'cart.ts': 'export const tax = 2\n' })
  const page = await openPage((await startEngine({ repos: [repo] })).url)
  await page.locator('#ftree').getByText('cart.ts').click()
  const talk = { sessionId: 'two', cwd: repo, transcript: storeTranscript('claude', 'two', { worktree: repo }) }
  await hook('claude', claudeInput(talk, 'UserPromptSubmit'))
  await page.locator('[data-ck="l:1"] .c').click()
  await page.keyboard.press('c')
  await page.locator('.composer').getByText('Ask Claude Code about cart.ts:1').waitFor()
  await page.keyboard.type('Why 2?')
  await page.keyboard.press('ControlOrMeta+Enter')
  const card = page.locator('.below[data-under="1"] .tcard')
  await card.getByText('Claude Code gets it at its next step').waitFor()

  const id = await card.getAttribute('data-cid')
  await expect.poll(() => hook('claude', claudeInput(talk, 'PostToolUse')), PATIENCE).toContain(id)
  await card.getByText('Claude Code is working on it').waitFor()
  quillmap(repo, 'reply', id!, '--note', 'It went up, see cart.ts:1')
  await card.getByText('It went up, see').waitFor()
  await expect.poll(() => readComments(repo), PATIENCE).toMatchObject([{ seenAt: expect.any(String) }])
})
