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

/** The processes that work on a profile, in what `ps` prints. */
export function processesOn(profile: string, listing: string): ProfileProcess[] {
  return listing
    .split('\n')
    .map((line) => /^\s*(\d+)\s+(.*)/.exec(line))
    .map((found) => ({ pid: Number(found?.[1]), command: found?.[2] ?? '' }))
    .filter(({ command }) => `${command} `.includes(`--user-data-dir=${profile} `))
}

/** Asks the agents' browser to end, whichever engine started it. */
export async function killProfile(): Promise<void> {
  for (const { pid } of await mainProcesses()) end(pid)
}

/** Whether the agents' browser still runs, also when it answers no more: it saves who is signed in where at its very end. */
export const isProfileUsed = async (): Promise<boolean> => (await mainProcesses()).length > 0

/** Whether the running browser has today's flags; true when none runs. */
export async function browserCurrent(): Promise<boolean> {
  const [running] = await mainProcesses()
  return running?.command.includes(MARKER) ?? true
}

/** Whether the running browser can be debugged by every user of this machine, as those of earlier versions. */
export async function isOpenToAll(): Promise<boolean> {
  const [running] = await mainProcesses()
  return running?.command.includes('--remote-debugging-port=') ?? false
}

/** Ends browsers of earlier versions, which ran on another profile, removes that, and tells how many processes it ended. */
export async function stopLegacyBrowser(): Promise<number> {
  const profile = home('browser-profile')
  // Nobody works on a profile that isn't there, and every engine asks when it starts.
  if (!existsSync(profile)) return 0
  const listing = await list()
  if (listing === '') return 0
  const running = processesOn(profile, listing)
  for (const { pid } of running) end(pid)
  // They write there until their very end.
  for (let n = 0; n < END_TRIES && processesOn(profile, await list()).length > 0; n++) await wait(END_MS)
  // What can't be removed now is at the next start.
  await rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
  return running.length
}

/** Without the processes that each page has. */
const mainProcesses = async () =>
  processesOn(profileDir(), await list()).filter(({ command }) => !command.includes('--type='))

/** All processes with their whole command lines; empty when they can't be listed. */
async function list(): Promise<string> {
  const { ok, stdout } = await runProgram('ps', ['-axww', '-o', 'pid=,command='], { timeoutMs: LIST_MS })
  return ok ? stdout : ''
}

function end(pid: number): void {
  try {
    process.kill(pid)
  } catch {
    // It ended by itself.
  }
}
