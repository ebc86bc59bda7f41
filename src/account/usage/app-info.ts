import { join } from 'node:path'
import { runProgramSync } from '../../base/programs/programs.ts'
import { PKG_ROOT } from '../../base/state/home.ts'
import { readJson } from '../../base/state/json-file.ts'
import { isVersion } from './clean-usage.ts'

/** The facts about the app and the machine in usage events. */
export interface AppInfo {
  version: string
  build: 'release' | 'source'
  channel: 'beta' | 'stable'
  os: string
  /** Only known on macOS; otherwise ''. */
  osVersion: string
  arch: string
}

interface Manifest {
  version?: unknown
  quillo?: { updateFeed?: unknown }
}

let known: AppInfo | undefined

export function appInfo(): AppInfo {
  known ??= readAppInfo(PKG_ROOT, process.platform)
  return known
}

export function readAppInfo(folder: string, platform: string): AppInfo {
  const manifest = readJson<Manifest>(join(folder, 'package.json'), {})
  const version = typeof manifest.version === 'string' && isVersion(manifest.version) ? manifest.version : '0.0.0'
  return {
    version,
    // Only released builds have an update feed.
    build: manifest.quillo?.updateFeed ? 'release' : 'source',
    channel: version.includes('-') ? 'beta' : 'stable',
    os: platform === 'darwin' ? 'macOS' : platform,
    osVersion: platform === 'darwin' ? macVersion() : '',
    arch: process.arch,
  }
}

function macVersion(): string {
  const version = runProgramSync('sw_vers', ['-productVersion'], { timeoutMs: 2000 }).stdout.trim()
  return /^[\d.]{1,16}$/.test(version) ? version : ''
}
