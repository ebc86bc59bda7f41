import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { runProgram } from '../../base/programs/programs.ts'
import { home } from '../../base/state/home.ts'
import { MARKER, profileDir } from './launch.ts'

const LIST_MS = 3000
const END_MS = 250
const END_TRIES = 20

interface ProfileProcess {
  pid: number
  command: string
}

/** Returns the processes that use a profile. `listing` is the output of `ps`. */
export function processesOn(profile: string, listing: string): ProfileProcess[] {
  return listing
    .split('\n')
    .map((line) => /^\s*(\d+)\s+(.*)/.exec(line))
    .map((found) => ({ pid: Number(found?.[1]), command: found?.[2] ?? '' }))
    .filter(({ command }) => `${command} `.includes(`--user-data-dir=${profile} `))
}

/** Asks the agents' browser to end, even if another engine started it. */
export async function killProfile(): Promise<void> {
  for (const { pid } of await mainProcesses()) end(pid)
}

/** Whether the agents' browser is running. It saves sign-ins at the very end, when it doesn't answer anymore. */
export const isProfileUsed = async (): Promise<boolean> => (await mainProcesses()).length > 0

/** Whether the running browser has the current flags. True if none is running. */
export async function browserCurrent(): Promise<boolean> {
  const [running] = await mainProcesses()
  return running?.command.includes(MARKER) ?? true
}

/** Whether every user of the machine can debug the running browser, as in earlier versions. */
export async function isOpenToAll(): Promise<boolean> {
  const [running] = await mainProcesses()
  return running?.command.includes('--remote-debugging-port=') ?? false
}

/** Ends browsers on the profile of earlier versions, and removes it. Returns the number of ended processes. */
export async function stopLegacyBrowser(): Promise<number> {
  const profile = home('browser-profile')
  // Every engine gets here when it starts, so avoid listing the processes.
  if (!existsSync(profile)) return 0
  const listing = await list()
  if (listing === '') return 0
  const running = processesOn(profile, listing)
  for (const { pid } of running) end(pid)
  // The browser writes to its profile until the very end.
  for (let n = 0; n < END_TRIES && processesOn(profile, await list()).length > 0; n++) await wait(END_MS)
  // If this fails, the next start tries again.
  await rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
  return running.length
}

/** Without child processes. */
const mainProcesses = async () =>
  processesOn(profileDir(), await list()).filter(({ command }) => !command.includes('--type='))

/** Returns all processes with their full command lines, or '' if that fails. */
async function list(): Promise<string> {
  const { ok, stdout } = await runProgram('ps', ['-axww', '-o', 'pid=,command='], { timeoutMs: LIST_MS })
  return ok ? stdout : ''
}

function end(pid: number): void {
  try {
    process.kill(pid)
  } catch {
    // The process has already ended.
  }
}
