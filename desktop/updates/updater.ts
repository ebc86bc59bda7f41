import { randomUUID } from 'node:crypto'
import { appendFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { UpdateChannel, UpdateState } from '../../common/records/updates.ts'
import type { DesktopPrefs } from '../shell/prefs.ts'
import type { Shell, UpdateConfig } from '../shell/shell.ts'
import { passToInstaller } from './pass-to-installer.ts'
import { downloadVerified, UpdateFileError } from './update-download.ts'
import { channelOf, channelsFor, decide, parseManifest, type UpdateManifest } from './update-policy.ts'
import { runningTeam, verifyApp } from './update-proof.ts'

const FIRST_CHECK_MS = 10_000
const CHECK_EVERY_MS = 30 * 60_000
const RETRY_MS = 2 * 60_000
const MAX_RETRIES = 3
const MANIFEST_WAIT_MS = 15_000
const PROGRESS_STEP = 0.02
const MAX_LOG_BYTES = 1_000_000
const MAX_MANIFEST_BYTES = 1_000_000

const UNREACHED =
  /fetch failed|ENOTFOUND|ECONNREFUSED|ETIMEDOUT|ERR_INTERNET_DISCONNECTED|ERR_NAME_NOT_RESOLVED|timeout|interrupted|aborted/i

export interface UpdateHost {
  shell: Shell
  /** The state folder. */
  home: string
  packaged: boolean
  prefs(): DesktopPrefs
  savePrefs(change: DesktopPrefs): void
  /** Called after every change of the state. */
  changed(state: UpdateState): void
  /** Called just before the app quits to install an update. */
  quitting(): void
}

/**
 * Finds, downloads and verifies new versions, which the system installs when the app quits. Never quits the app on its
 * own.
 */
export class Updater {
  readonly #host: UpdateHost
  #state: UpdateState
  #config: UpdateConfig = {}
  #begin = () => {}
  /** Resolves when `start` has read the configuration. */
  readonly #begun = new Promise<void>((resolve) => (this.#begin = resolve))
  #busy = false
  #failures = 0
  /** The release that is ready, or must be installed manually. */
  #manifest: UpdateManifest | undefined

  constructor(host: UpdateHost) {
    this.#host = host
    const current = host.shell.facts.version
    this.#state = { phase: 'idle', current, channel: host.prefs().updateChannel ?? channelOf(current) }
  }

  state(): UpdateState {
    return this.#state
  }

  /** Starts the regular checks for new versions, or disables updates and sets the reason. */
  async start(): Promise<void> {
    const { shell, quitting } = this.#host
    const { updateFeed, updateTeams } = shell.facts.updates
    this.#config = { updateFeed: process.env.QUILLO_UPDATE_FEED || updateFeed, updateTeams }
    const team = await runningTeam(shell)
    const reason = this.#whyOff(team)
    this.#begin()
    if (reason) {
      this.#log('disabled', { reason })
      this.#set({ phase: 'disabled', message: reason })
      return
    }
    shell.installer.on({
      quitting: () => {
        this.#log('install-quit')
        quitting()
      },
    })
    this.#log('started', { team, feed: this.#config.updateFeed, arch: this.#arch() })
    const { delays } = shell.facts
    setTimeout(() => this.check(false), delays.FIRST_CHECK_MS ?? FIRST_CHECK_MS)
    setInterval(() => this.check(false), delays.CHECK_EVERY_MS ?? CHECK_EVERY_MS)
  }

  #whyOff(team: string | undefined): string | undefined {
    const { shell, packaged } = this.#host
    const { updateFeed, updateTeams } = this.#config
    if (shell.facts.platform !== 'darwin') return 'updates are only built for macOS'
    if (!packaged) return 'running from source'
    if (process.env.QUILLO_UPDATES === 'off') return 'turned off with QUILLO_UPDATES=off'
    if (!updateFeed || !updateTeams?.length) return 'this build has no update feed (a local or test build)'
    if (!team) return 'this build isn’t signed with a Developer ID; install a signed build once to get updates'
    if (!shell.inApplications()) return 'move Quillo to the Applications folder to get updates'
    return undefined
  }

  /**
   * Checks for a new version and prepares it. Returns the resulting state. `asked` is whether the user requested the
   * check.
   */
  async check(asked: boolean): Promise<UpdateState> {
    // The user may request a check while the app is starting.
    await this.#begun
    if (this.#busy || this.#state.phase === 'disabled' || this.#state.phase === 'ready') return this.#state
    this.#busy = true
    const began = Date.now()
    this.#set({ phase: 'checking', message: undefined, lastCheck: new Date(began).toISOString() })
    this.#log('check', { manual: asked })
    try {
      await this.#look(began)
    } catch (error) {
      this.#fail(error as Error)
    } finally {
      this.#busy = false
    }
    return this.#state
  }

  async #look(began: number): Promise<void> {
    const { updateTeams = [] } = this.#config
    const manifests = await this.#readManifests()
    const decision = decide(this.#state.current, this.#installId(), updateTeams, manifests)
    if (decision.kind === 'none') {
      this.#log('up-to-date', { reason: decision.reason, ms: Date.now() - began })
      this.#failures = 0
      this.#set({ phase: 'idle', version: undefined, notes: undefined })
      return
    }
    const { version, notes } = decision.manifest
    if (decision.kind === 'manual') {
      this.#log('manual-required', { to: version, reason: decision.reason })
      this.#manifest = decision.manifest
      this.#set({ phase: 'manual', version, notes, message: 'This update needs a new download.' })
      return
    }
    await this.#install(decision.manifest)
    this.#failures = 0
  }

  async #readManifests(): Promise<UpdateManifest[]> {
    const manifests: UpdateManifest[] = []
    const troubles: string[] = []
    for (const channel of channelsFor(this.#state.channel)) {
      const url = `${this.#config.updateFeed?.replace(/\/$/, '')}/mac/${this.#arch()}/${channel}.json?t=${Date.now()}`
      try {
        const answer = await this.#host.shell.fetch(url, {
          headers: { 'cache-control': 'no-cache' },
          signal: AbortSignal.timeout(MANIFEST_WAIT_MS),
        })
        if (answer.status === 404) {
          this.#log('no-manifest', { channel })
          continue
        }
        if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
        const manifest = parseManifest(JSON.parse(await textOf(answer)), channel, this.#arch())
        if (typeof manifest === 'string') {
          this.#log('bad-manifest', { channel, reason: manifest })
          troubles.push(`${channel} manifest refused: ${manifest}`)
        } else manifests.push(manifest)
      } catch (error) {
        troubles.push(`${channel}: ${(error as Error).message}`)
      }
    }
    if (manifests.length === 0 && troubles.length > 0) {
      throw new Error(`couldn't read the update feed (${troubles.join('; ')})`)
    }
    return manifests
  }

  async #install(manifest: UpdateManifest): Promise<void> {
    const { shell, home } = this.#host
    const { version: to, notes, arch, zip, teamId } = manifest
    this.#log('download', { to, bytes: zip.size })
    this.#set({ phase: 'downloading', version: to, notes, progress: 0 })
    const archive = join(home, 'updates', to, `Quillo-${to}-${arch}.zip`)
    let reported = 0
    await downloadVerified(zip, archive, {
      fetch: shell.fetch,
      onProgress: (progress) => {
        if (progress < reported + PROGRESS_STEP && progress < 1) return
        reported = progress
        this.#set({ progress })
      },
    })
    this.#log('downloaded', { to })
    this.#set({ phase: 'verifying', progress: undefined })
    await verifyApp(shell, archive, this.#config.updateTeams ?? [], manifest)
    this.#log('verified', { to, team: teamId })
    await passToInstaller(shell, archive, manifest)
    this.#log('ready', { to })
    this.#manifest = manifest
    this.#set({ phase: 'ready', version: to, notes, message: undefined })
    rmSync(join(home, 'updates'), { recursive: true, force: true })
  }

  #fail(error: Error): void {
    const retry = !(error instanceof UpdateFileError) || error.retry
    // A rejected download is useless and large.
    if (!retry) rmSync(join(this.#host.home, 'updates'), { recursive: true, force: true })
    this.#failures++
    this.#log('error', { message: error.message, retry, failures: this.#failures })
    this.#set({ phase: 'error', message: friendly(error), progress: undefined })
    if (!retry || this.#failures > MAX_RETRIES) return
    const step = this.#host.shell.facts.delays.RETRY_MS ?? RETRY_MS
    setTimeout(() => this.check(false), step * this.#failures)
  }

  setChannel(channel: UpdateChannel): void {
    if (channel === this.#state.channel) return
    this.#host.savePrefs({ updateChannel: channel })
    this.#log('channel', { to: channel })
    this.#set({ channel })
    void this.check(false)
  }

  /** Restarts the app in the new version. Does nothing unless one is ready. */
  restart(): void {
    if (this.#state.phase !== 'ready') return
    this.#log('restart', { to: this.#state.version })
    this.#host.quitting()
    this.#host.shell.installer.restart()
  }

  /** Returns the disk image of a version that must be installed manually. */
  manualDownloadUrl(): string | undefined {
    return this.#state.phase === 'manual' ? this.#manifest?.dmg.url : undefined
  }

  /** The architecture of this build, which may differ from the machine's. Intel builds are updated to Intel builds. */
  #arch(): string {
    return this.#host.shell.facts.arch === 'arm64' ? 'arm64' : 'x64'
  }

  #installId(): string {
    const { installId = randomUUID() } = this.#host.prefs()
    if (!this.#host.prefs().installId) this.#host.savePrefs({ installId })
    return installId
  }

  #set(change: Partial<UpdateState>): void {
    this.#state = { ...this.#state, ...change }
    this.#host.changed(this.#state)
  }

  #log(event: string, fields: Record<string, unknown> = {}): void {
    const file = join(this.#host.home, 'updates.log')
    const line = { t: new Date().toISOString(), event, version: this.#state.current, channel: this.#state.channel }
    try {
      rotate(file)
      appendFileSync(file, `${JSON.stringify({ ...line, ...fields })}\n`)
    } catch {
      // A logging error must not make the update fail.
    }
  }
}

/** Reads a response with a size limit, since an endless one would fill the memory. */
async function textOf(answer: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of answer.body ?? []) {
    size += chunk.length
    if (size > MAX_MANIFEST_BYTES) throw new Error('the answer is too long')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}

/** Returns the error message for the user. */
function friendly(error: Error): string {
  if (UNREACHED.test(error.message)) return 'Couldn’t reach the update server. Quillo tries again later.'
  if (error instanceof UpdateFileError && !error.retry) {
    return `The update was rejected: ${error.message}. Your current version keeps working.`
  }
  return `Couldn’t update: ${error.message}`
}

/** Renames a long log, which replaces the previous one. */
function rotate(log: string): void {
  const { size = 0 } = statSync(log, { throwIfNoEntry: false }) ?? {}
  if (size > MAX_LOG_BYTES) renameSync(log, `${log}.1`)
}
