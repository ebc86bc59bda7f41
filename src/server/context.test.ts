import { existsSync, readFileSync, statSync } from 'node:fs'
import { expect, test } from 'vitest'
import { startEngine } from '../../test/support/engine.ts'
import { writeFiles } from '../../test/support/scratch.ts'
import { home } from '../base/home.ts'
import { readConfig, updateConfig } from '../base/settings.ts'

test('the first start marks from when on answers are new, and a broken settings file is kept beside', async () => {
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
