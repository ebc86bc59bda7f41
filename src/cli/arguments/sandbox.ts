import { Refusal } from '../../base/refusal.ts'

/**
 * Refuses a command that failed where Codex runs its own: there it can write to the agent's working folder alone, and reach nothing
 * over the network, not even this machine.
 */
export function refuseInSandbox(whatFailed: string): void {
  if (!process.env.CODEX_SANDBOX_NETWORK_DISABLED) return
  throw new Refusal(`The sandbox keeps this command from ${whatFailed}. Run it again outside of the sandbox.`)
}
