import { Refusal } from '../../base/refusal.ts'

/**
 * Explains a failure in Codex's sandbox. Commands there can only write to the agent's working folder, and have no
 * network access, not even to this machine.
 */
export function refuseInSandbox(whatFailed: string): void {
  if (!process.env.CODEX_SANDBOX_NETWORK_DISABLED) return
  throw new Refusal(`The sandbox keeps this command from ${whatFailed}. Run it again outside of the sandbox.`)
}
