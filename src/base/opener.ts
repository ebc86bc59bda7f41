import { startProgram } from './programs.ts'

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'open', win32: 'explorer' }

/** Opens a file, folder or web address in the program the person's system has for it; the outcome is ignored. */
export function openWithSystem(target: string): void {
  // The openers would take a name that begins with a hyphen for one of their options.
  startProgram(OPENERS[process.platform] ?? 'xdg-open', [target.startsWith('-') ? `./${target}` : target])
}
