import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ShellFacts, UpdateConfig } from '../../../desktop/shell/shell.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'

type OfShell = 'platform' | 'arch' | 'system' | 'version' | 'packaged' | 'delays'

/** The machine that the test simulates. */
export interface StandInFacts extends UpdateConfig, Pick<ShellFacts, OfShell> {
  inApplications: boolean
  openAtLogin: boolean
  notifications: boolean
  window: 'chromium' | 'none'
  /** The signature of the running app. */
  signature?: Signature
  /** The signature of an app in an update. */
  updateSignature?: Signature
}

export interface Signature {
  team?: string
  identifier?: string
  /** The error message of the signature check. */
  broken?: string
  /** The error message of Gatekeeper. */
  refused?: string
}

/** Returns the facts in a JSON file. By default, the app runs from source on a Mac. */
export function readFacts(file: string | undefined): StandInFacts {
  const { version, quillo = {} } = JSON.parse(readFileSync(join(PKG_ROOT, 'package.json'), 'utf8')) as {
    version: string
    quillo?: UpdateConfig
  }
  const told = file ? (JSON.parse(readFileSync(file, 'utf8')) as Partial<StandInFacts>) : {}
  return {
    platform: 'darwin',
    arch: 'arm64',
    system: '15.0',
    version,
    packaged: false,
    inApplications: false,
    openAtLogin: false,
    notifications: true,
    window: 'chromium',
    updateFeed: quillo.updateFeed,
    updateTeams: quillo.updateTeams,
    delays: {},
    ...told,
  }
}
