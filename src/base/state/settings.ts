import { objectOrNone } from '../../../common/json-values.ts'
import type { EngineConfig } from '../../../common/records/settings.ts'
import { home } from './home.ts'
import { stateFile } from './state-file.ts'

const file = () => stateFile<EngineConfig>(home('config.json'), {}, objectOrNone, { mode: 0o600, indent: 2 })

/** The object is cached: never modify it. */
export const readConfig = (): EngineConfig => file().read()

/** Members set to undefined are removed. Only the user can read the file. */
export function updateConfig(change: (config: EngineConfig) => EngineConfig): EngineConfig {
  return file().change(change)
}
