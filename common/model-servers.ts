import type { LocalModel } from './records/settings.ts'

export const RUNNER_NAME: Readonly<Record<LocalModel['runner'], string>> = {
  ollama: 'Ollama',
  lmstudio: 'LM Studio',
  custom: 'Custom server',
}

export function isLoopback(address: string): boolean {
  return URL.canParse(address) && ['localhost', '127.0.0.1', '[::1]'].includes(new URL(address).hostname)
}
