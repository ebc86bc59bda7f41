import { DEFAULT_PORT } from '../../../common/engine-port.ts'
import { type EngineAddress, findEngine } from '../../base/state/engine-client.ts'
import type { Args } from './args.ts'

/** Returns the engine at the requested port, or else the running one. */
export function engineFor({ askedPort }: Args): EngineAddress {
  const { port = DEFAULT_PORT, token = '' } = findEngine() ?? {}
  return { port: askedPort ?? port, token }
}
