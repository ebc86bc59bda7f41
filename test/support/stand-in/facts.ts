import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ShellFacts, UpdateConfig } from '../../../desktop/shell/shell.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'

type OfShell = 'platform' | 'arch' | 'system' | 'version' | 'packaged' | 'delays'

/** What a test says of the machine that the app finds itself on. */
export interface StandInFacts extends UpdateConfig, Pick<ShellFacts, OfShell> {
  inApplications: boolean
  openAtLogin: boolean
  notifications: boolean
  window: 'chromium' | 'none'
  /** What the running app is signed with. */
  signature?: Signature
  /** The same for an app that is unpacked from an update. */
  updateSignature?: Signature
}

export interface Signature {
  team?: string
  identifier?: string
  /** What the check of the signature complains about. */
  broken?: string
  /** What Gatekeeper complains about. */
  refused?: string
}

/** The facts of a JSON file, over those of a Mac on which the project runs from its source. */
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
