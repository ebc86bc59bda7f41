import { existsSync, readFileSync, statSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { startEngine } from '../../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { home } from '../../base/state/home.ts'
import { readConfig, updateConfig } from '../../base/state/settings.ts'

vi.mock(import('../../ai/texts.ts'), async (original) => {
  const { createAiTexts } = await original()
  const onAnalysis = () => {
    throw new Error('The disk is full.')
  }
  return { createAiTexts: (needs) => ({ ...createAiTexts(needs), onAnalysis }) }
})

test('keeps an analysis when a later step fails', async () => {
  const repo = scratchRepo({ 'a.ts': 'a\n' })
  writeFiles(repo, { 'a.ts': 'b\n' })
  const { tracker } = await startEngine({ repos: [repo], persist: false })
  const told = new Promise((resolve) => tracker.on('analysis', ({ session: changeId }) => resolve(changeId)))
  expect(tracker.get(String(await told))).toMatchObject({ version: 1, analysisError: undefined })
})

test('stores the time of the first start, and backs up a broken settings file', async () => {
  const broken = '{ "aiOff": true, }'
  writeFiles(home(), { 'config.json': broken })
  await startEngine()
  const { answersSince } = readConfig()
  expect(new Date(answersSince!).toISOString()).toBe(answersSince)
  expect(readFileSync(home('config.json.broken'), 'utf8')).toBe(broken)
  expect(statSync(home('config.json')).mode & 0o777).toBe(0o600)

  updateConfig((config) => ({ ...config, usageOff: true, openrouter: 'sk-old' }))
  await startEngine()
  expect(readConfig()).toEqual({ answersSince, usageOff: true })
  expect(existsSync(home('server.json'))).toBe(true)
})
