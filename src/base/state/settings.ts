import type { EngineConfig } from '../../../common/records/settings.ts'
import { home } from './home.ts'
import { changeJson, readJson } from './json-file.ts'

const file = () => home('config.json')

/** The object is cached: never modify it. */
export const readConfig = (): EngineConfig => readJson<EngineConfig>(file(), {})

/** Members set to undefined are removed. Only the user can read the file. */
export function updateConfig(change: (config: EngineConfig) => EngineConfig): EngineConfig {
  return changeJson(file(), {}, change, { mode: 0o600, indent: 2 })
}
