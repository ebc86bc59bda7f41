import type { EngineConfig } from '../../../common/records/settings.ts'
import { home } from './home.ts'
import { changeJson, readJson } from './json-file.ts'

const file = () => home('config.json')

/** The person's settings as they stand in the file; never change them. */
export const readConfig = (): EngineConfig => readJson<EngineConfig>(file(), {})

/**
 * Reads, changes and writes the settings in one turn, so that two changes can't undo each other, and gives the new ones.
 * Members set to undefined are left out of the file. Only the person may read it.
 */
export function updateConfig(change: (config: EngineConfig) => EngineConfig): EngineConfig {
  return changeJson(file(), {}, change, { mode: 0o600, indent: 2 })
}
