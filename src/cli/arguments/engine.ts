import { DEFAULT_PORT } from '../../../common/engine-port.ts'
import { type EngineAddress, findEngine } from '../../base/state/engine-client.ts'
import type { Args } from './args.ts'

/** The engine to talk to: at the port that was named, else where the running one is. */
export function engineFor({ askedPort }: Args): EngineAddress {
  const { port = DEFAULT_PORT, token = '' } = findEngine() ?? {}
  return { port: askedPort ?? port, token }
}
