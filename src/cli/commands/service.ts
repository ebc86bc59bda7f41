import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { attempt } from '../../../common/attempt.ts'
import { SERVICE_LABEL } from '../../../common/build-settings.ts'
import { isDesktopProgram, SELF_PATH } from '../../agents/connect/launcher.ts'
import { writeWhole } from '../../base/files/whole-file.ts'
import { isRunning } from '../../base/programs/processes.ts'
import { runProgram } from '../../base/programs/programs.ts'
import { refusing } from '../../base/refusal.ts'
import { findEngine, isAnswering, type RunningEngine } from '../../base/state/engine-client.ts'
import { home } from '../../base/state/home.ts'
import type { Args } from '../arguments/args.ts'
import { launchdPlist, type ServiceDefinition, systemdUnit } from './service-files.ts'

/** The program of the system that keeps services running. */
interface ServiceManager {
  /** Where it looks for the definition. */
  file(): string
  text(definition: ServiceDefinition): string
  /** Gets ready for a definition that is new or has changed; throws when it can't. */
  prepare(): Promise<void>
  /** Starts the service, now and at every login; throws when it refuses. */
  start(): Promise<void>
  /** Stops the service, if there is one. */
  unload(): Promise<void>
  /** Takes note that the definition is gone. */
  forget(): Promise<void>
  /** How an installed service is doing, in a sentence. */
  state(): Promise<string>
}

const UNIT = 'quillmap.service'
const SEE_LOG = 'Check ~/.quillmap/server.log.'
const USUAL_PATH = '/usr/local/bin:/opt/homebrew/bin:/usr/bin:/bin'
const ANSWER_MS = 5000
/** An engine takes two seconds to send its last events. */
const END_MS = 5000
const LOOK_AGAIN_MS = 50

const launchd: ServiceManager = {
  file: () => join(homedir(), 'Library/LaunchAgents', `${SERVICE_LABEL}.plist`),
  text: (definition) => launchdPlist(SERVICE_LABEL, definition),
  prepare: () => launchd.unload(),
  async start() {
    await run('launchctl', 'bootstrap', domain(), launchd.file())
  },
  async unload() {
    await runProgram('launchctl', ['bootout', `${domain()}/${SERVICE_LABEL}`])
  },
  async forget() {},
  async state() {
    const { stdout } = await runProgram('launchctl', ['print', `${domain()}/${SERVICE_LABEL}`])
    const pid = /\bpid = (\d+)/.exec(stdout)?.[1]
    return pid ? `Installed and running (pid ${pid}).` : `Installed, but not running right now. ${SEE_LOG}`
  },
}

const systemd: ServiceManager = {
  file: () => join(homedir(), '.config/systemd/user', UNIT),
  text: systemdUnit,
  async prepare() {
    await run('systemctl', '--user', 'daemon-reload')
  },
  async start() {
    await run('systemctl', '--user', 'enable', '--now', UNIT)
  },
  async unload() {
    await runProgram('systemctl', ['--user', 'disable', '--now', UNIT])
  },
  async forget() {
    await runProgram('systemctl', ['--user', 'daemon-reload'])
  },
  async state() {
    const state = (await runProgram('systemctl', ['--user', 'is-active', UNIT])).stdout.trim()
    return state === 'active' ? 'Installed and running.' : `Installed, but ${state || 'not running'}. ${SEE_LOG}`
  },
}

const MANAGERS: Partial<Record<NodeJS.Platform, ServiceManager>> = { darwin: launchd, linux: systemd }

/** Keeps Quillo running in the background, no longer does, or says whether it does. */
export async function service({ rest: [action], port }: Args): Promise<void> {
  await refusing(async () => {
    if (action === 'install') for (const line of await installService(port)) console.log(line)
    else if (action === 'uninstall') console.log(await uninstallService())
    else console.log(await serviceStatus())
  })
}

/** Installs and starts the service in place of an engine that runs already, and gives the lines to print. */
export async function installService(port: number, platform = process.platform): Promise<string[]> {
  const manager = MANAGERS[platform]
  if (!manager) {
    throw new Error('Running as a service is supported on macOS and Linux. Elsewhere, start it with `quillmap up`.')
  }
  if (!(port > 0 && port < 65536)) throw new Error('The port must be a number from 1 to 65535.')
  const log = home('server.log')
  mkdirSync(home(), { recursive: true })

  const file = manager.file()
  const command = [process.execPath, SELF_PATH, 'up', '--port', String(port)]
  const earlier = attempt(() => readFileSync(file))
  mkdirSync(dirname(file), { recursive: true })
  writeWhole(file, manager.text({ command, env: environment(port), folder: homedir(), log }))
  let stopped: string[]
  try {
    await manager.prepare()
    // Not before: without the service manager, the engine that runs is the only one there will be.
    stopped = await stopEngine(findEngine())
    await manager.start()
  } catch (error) {
    // What was refused isn't installed.
    if (earlier) writeWhole(file, earlier)
    else rmSync(file)
    await manager.forget()
    throw error
  }
  return [
    ...stopped,
    `Installed ${file}. Quillo now starts at login and restarts if it stops.`,
    `It serves http://localhost:${port}; its log is ${log}.`,
  ]
}

export async function uninstallService(platform = process.platform): Promise<string> {
  const manager = MANAGERS[platform]
  if (!manager) return 'Running as a service is supported on macOS and Linux.'
  await manager.unload()
  const file = manager.file()
  if (!existsSync(file)) return "The Quillo service isn't installed."
  rmSync(file)
  await manager.forget()
  return `Removed ${file} and stopped the service.`
}

export async function serviceStatus(platform = process.platform): Promise<string> {
  const manager = MANAGERS[platform]
  if (manager && existsSync(manager.file())) return manager.state()
  return 'Not installed. Run `quillmap service install` to keep Quillo running in the background.'
}

/** The service runs outside of the person's shell, yet has to find git and the agents' programs. */
function environment(port: number): Record<string, string> {
  const { PATH, QUILLMAP_HOME, QUILLMAP_BROWSER_PORT } = process.env
  return {
    PATH: PATH || USUAL_PATH,
    QUILLMAP_SERVICE: '1',
    QUILLMAP_PORT: String(port),
    ...(isDesktopProgram() && { ELECTRON_RUN_AS_NODE: '1' }),
    ...(QUILLMAP_HOME && { QUILLMAP_HOME }),
    ...(QUILLMAP_BROWSER_PORT && { QUILLMAP_BROWSER_PORT }),
  }
}

/** Ends an engine that somebody started by hand: it holds the port that the service needs. */
async function stopEngine(engine: RunningEngine | undefined): Promise<string[]> {
  if (!engine?.pid || engine.pid === process.pid || !(await isAnswering(engine, ANSWER_MS))) return []
  const { pid } = engine
  process.kill(pid, 'SIGTERM')
  const deadline = Date.now() + END_MS
  while (isRunning(pid)) {
    if (Date.now() > deadline) throw new Error(`The Quillo that is running (pid ${pid}) doesn't stop. Stop it first.`)
    await wait(LOOK_AGAIN_MS)
  }
  return [`Stopped the Quillo that was already running (pid ${pid}) so the service can take over.`]
}

async function run(command: string, ...args: string[]): Promise<void> {
  const { ok, reason } = await runProgram(command, args)
  if (!ok) throw new Error(`${command} refused: ${reason}`)
}

const domain = () => `gui/${process.getuid?.()}`
