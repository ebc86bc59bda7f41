import { DEFAULT_PORT } from '../../../common/engine-port.ts'
import { type EngineAddress, reachEngine } from '../../base/state/engine-client.ts'
import type { Args } from './args.ts'

/** Returns the engine at the requested port, or else the running one. */
export async function engineFor({ askedPort }: Args): Promise<EngineAddress> {
  const { port = DEFAULT_PORT, token = '' } = (await reachEngine()) ?? {}
  return { port: askedPort ?? port, token }
}
