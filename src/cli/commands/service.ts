import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { attempt, succeeds } from '../../../common/attempt.ts'
import { SERVICE_LABEL } from '../../../common/build-settings.ts'
import { isDesktopProgram, lastingProgram, SELF_PATH } from '../../agents/connect/launcher.ts'
import { writeWhole } from '../../base/files/whole-file.ts'
import { isRunning } from '../../base/programs/processes.ts'
import { runProgram, startProgram } from '../../base/programs/programs.ts'
import { refusing } from '../../base/refusal.ts'
import { findEngine, isAnswering, type RunningEngine } from '../../base/state/engine-client.ts'
import { home } from '../../base/state/home.ts'
import type { Args } from '../arguments/args.ts'
import { launchdPlist, type ServiceDefinition, systemdUnit } from './service-files.ts'

/** The system's program for background services. */
interface ServiceManager {
  file(): string
  text(definition: ServiceDefinition): string
  /** Prepares for a new or changed definition. May throw if the service manager refuses. */
  prepare(): Promise<void>
  /** Starts the service now and at every login. Throws if the service manager refuses. */
  start(): Promise<void>
  unload(): Promise<void>
  /** Called after the definition was removed. */
  forget(): Promise<void>
  /** Returns the state of an installed service as a sentence. */
  state(): Promise<string>
}

const UNIT = 'quillmap.service'
const SEE_LOG = 'Check ~/.quillmap/server.log.'
const USUAL_PATH = '/usr/local/bin:/opt/homebrew/bin:/usr/bin:/bin'
const ANSWER_MS = 5000
/** An engine may take two seconds to send its last usage events. */
const END_MS = 5000
const POLL_MS = 50

const launchd: ServiceManager = {
  file: () => join(homedir(), 'Library/LaunchAgents', `${SERVICE_LABEL}.plist`),
  text: (definition) => launchdPlist(SERVICE_LABEL, definition),
  async prepare() {
    // There is no such domain without a graphical session, for example over SSH.
    await run('launchctl', 'print', domain())
    await launchd.unload()
  },
  async start() {
    await run('launchctl', 'bootstrap', domain(), launchd.file())
  },
  async unload() {
    await runProgram('launchctl', ['bootout', launchdService()])
    // The service can't be loaded again while its engine is still ending.
    const deadline = Date.now() + END_MS
    while (Date.now() < deadline && (await runProgram('launchctl', ['print', launchdService()])).ok) await wait(POLL_MS)
  },
  async forget() {},
  async state() {
    const { stdout } = await runProgram('launchctl', ['print', launchdService()])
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

export async function service({ rest: [action], port }: Args): Promise<void> {
  await refusing(async () => {
    if (action === 'install') for (const line of await installService(port)) console.log(line)
    else if (action === 'uninstall') console.log(await uninstallService())
    else console.log(await serviceStatus())
  })
}

/** Installs and starts the service, which replaces a running engine. Returns the lines to print. */
export async function installService(port: number, platform = process.platform): Promise<string[]> {
  const manager = MANAGERS[platform]
  if (!manager) {
    throw new Error('Running as a service is supported on macOS and Linux. Elsewhere, start it with `quillmap up`.')
  }
  if (!(port > 0 && port < 65536)) throw new Error('The port must be a number from 1 to 65535.')
  const log = home('server.log')
  mkdirSync(home(), { recursive: true })

  const file = manager.file()
  const command = [lastingProgram(), SELF_PATH, 'up', '--port', String(port)]
  const earlier = attempt(() => readFileSync(file))
  mkdirSync(dirname(file), { recursive: true })
  writeWhole(file, manager.text({ command, env: environment(port), folder: homedir(), log }))
  const engine = findEngine()
  let stopped: string[]
  try {
    await manager.prepare()
    // Only after `prepare`, which may fail: then the running engine must continue.
    stopped = await stopEngine(engine)
    await manager.start()
  } catch (error) {
    // Undo the installation, or the status would report the service as installed.
    if (earlier) writeWhole(file, earlier)
    else rmSync(file)
    await manager.forget()
    // `prepare` may have unloaded the earlier service.
    const isBack = earlier !== undefined && (await succeeds(manager.start()))
    if (engine?.pid && !isBack && !isRunning(engine.pid)) {
      startProgram(process.execPath, [SELF_PATH, 'up', '--port', String(engine.port)])
    }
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

/** The service runs outside the user's shell, but must find git and the agents' programs. */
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

/** Stops an engine that the user has started, so that the service can use its port. */
async function stopEngine(engine: RunningEngine | undefined): Promise<string[]> {
  if (!engine?.pid || engine.pid === process.pid || !(await isAnswering(engine, ANSWER_MS))) return []
  const { pid } = engine
  process.kill(pid, 'SIGTERM')
  const deadline = Date.now() + END_MS
  while (isRunning(pid)) {
    if (Date.now() > deadline) throw new Error(`The Quillo that is running (pid ${pid}) doesn't stop. Stop it first.`)
    await wait(POLL_MS)
  }
  return [`Stopped the Quillo that was already running (pid ${pid}) so the service can take over.`]
}

async function run(command: string, ...args: string[]): Promise<void> {
  const { ok, reason } = await runProgram(command, args)
  if (!ok) throw new Error(`${command} refused: ${reason}`)
}

const domain = () => `gui/${process.getuid?.()}`
const launchdService = () => `${domain()}/${SERVICE_LABEL}`
