import type { LocalModel } from './records/settings.ts'

/** What people call the model servers that run on their own machines. */
export const RUNNER_NAME: Readonly<Record<LocalModel['runner'], string>> = {
  ollama: 'Ollama',
  lmstudio: 'LM Studio',
  custom: 'Custom server',
}

/** Whether an address leads back to the machine that asks. */
export function isLoopback(address: string): boolean {
  return URL.canParse(address) && ['localhost', '127.0.0.1', '[::1]'].includes(new URL(address).hostname)
}
