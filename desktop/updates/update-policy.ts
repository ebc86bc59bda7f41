import { createHash } from 'node:crypto'
import { asObject } from '../../common/json-values.ts'
import type { UpdateChannel } from '../../common/records/updates.ts'

// Pure functions that decide which releases a copy of the app gets.

const SEMVER = /^v?(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([\dA-Za-z-]+(?:\.[\dA-Za-z-]+)*))?(?:\+[\dA-Za-z.-]+)?$/
const MAX_NOTES = 2000

export interface Version {
  major: number
  minor: number
  patch: number
  prerelease: (number | string)[]
}

export interface UpdateFile {
  url: string
  sha256: string
  size: number
}

/** The latest release of a channel, as the feed describes it. */
export interface UpdateManifest {
  schema: 1
  channel: UpdateChannel
  arch: string
  version: string
  releasedAt: string
  notes: string
  /** For automatic updates. */
  zip: UpdateFile
  /** For manual installation. */
  dmg: UpdateFile
  teamId: string
  /** The percentage of installs that get this release. */
  rollout: number
  /** Whether the release is withheld from all installs. */
  paused: boolean
  /** Versions before this one must be updated manually. */
  manualBelow?: string
}

export type UpdateDecision =
  | { kind: 'none'; reason: string }
  | { kind: 'manual'; reason: string; manifest: UpdateManifest }
  | { kind: 'update'; manifest: UpdateManifest }

export function parseVersion(text: string): Version | undefined {
  const found = SEMVER.exec(text.trim())
  if (!found) return undefined
  const [, major, minor, patch, prerelease] = found
  return {
    major: Number(major),
    minor: Number(minor),
    patch: Number(patch),
    prerelease: prerelease?.split('.').map((part) => (/^\d+$/.test(part) ? Number(part) : part)) ?? [],
  }
}

/**
 * Returns a negative number if the first version is older, and a positive one if it is newer. Throws if a text isn't a
 * version.
 */
export function compareVersions(one: string, other: string): number {
  const [a, b] = [one, other].map((text) => {
    const version = parseVersion(text)
    if (!version) throw new Error(`Not a version: ${text}`)
    return version
  }) as [Version, Version]
  const numbers = a.major - b.major || a.minor - b.minor || a.patch - b.patch
  if (numbers) return numbers
  // A release is newer than its prereleases.
  if (!a.prerelease.length || !b.prerelease.length) return b.prerelease.length - a.prerelease.length
  for (const [place, part] of a.prerelease.entries()) {
    const against = b.prerelease[place]
    if (against === undefined) return 1
    if (part === against) continue
    if (typeof part === 'number' && typeof against === 'number') return part - against
    if (typeof part !== typeof against) return typeof part === 'number' ? -1 : 1
    return part < against ? -1 : 1
  }
  return a.prerelease.length - b.prerelease.length
}

export const channelOf = (version: string): UpdateChannel =>
  parseVersion(version)?.prerelease.length ? 'beta' : 'stable'

/** Returns the channels that a copy reads. Finished releases reach beta users too. */
export const channelsFor = (channel: UpdateChannel): UpdateChannel[] =>
  channel === 'beta' ? ['beta', 'stable'] : ['stable']

/**
 * Returns a number from 0 to 99 that stays the same for an install and a version, so that a growing rollout never
 * excludes an install again.
 */
export function rolloutBucket(installId: string, version: string): number {
  return createHash('sha256').update(`${installId}:${version}`).digest().readUInt32BE() % 100
}

/** Returns the known fields of a manifest, or the reason why it is invalid. */
export function parseManifest(value: unknown, channel: UpdateChannel, arch: string): UpdateManifest | string {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return 'not an object'
  const told = value as Record<string, unknown>
  if (told.schema !== 1) return `unknown schema ${told.schema}`
  if (told.channel !== channel) return `channel is ${told.channel}, expected ${channel}`
  if (told.arch !== arch) return `arch is ${told.arch}, expected ${arch}`
  const { version, releasedAt, notes, teamId, rollout, paused, manualBelow } = told
  if (!isVersion(version)) return 'bad version'
  if (channel === 'stable' && channelOf(version) === 'beta') return 'a prerelease in the stable channel'
  if (typeof releasedAt !== 'string' || Number.isNaN(Date.parse(releasedAt))) return 'bad releasedAt'
  if (typeof notes !== 'string') return 'bad notes'
  const zip = parseFile(told.zip)
  if (!zip) return 'bad zip'
  const dmg = parseFile(told.dmg)
  if (!dmg) return 'bad dmg'
  if (typeof teamId !== 'string' || !/^[A-Z\d]{10}$/.test(teamId)) return 'bad teamId'
  if (typeof rollout !== 'number' || !(rollout >= 0 && rollout <= 100)) return 'bad rollout'
  if (typeof paused !== 'boolean') return 'bad paused'
  if (manualBelow !== undefined && !isVersion(manualBelow)) return 'bad manualBelow'
  const short = notes.slice(0, MAX_NOTES)
  const manifest = { channel, arch, version, releasedAt, notes: short, zip, dmg, teamId, rollout, paused }
  return { schema: 1, ...manifest, ...(manualBelow !== undefined && { manualBelow }) }
}

const isVersion = (value: unknown): value is string => typeof value === 'string' && parseVersion(value) !== undefined

function parseFile(value: unknown): UpdateFile | undefined {
  const { url, sha256, size } = asObject(value)
  if (typeof url !== 'string' || !url.startsWith('https://')) return undefined
  if (typeof sha256 !== 'string' || !/^[\da-f]{64}$/.test(sha256)) return undefined
  return Number.isInteger(size) && (size as number) > 0 ? { url, sha256, size: size as number } : undefined
}

/** Selects the newest release that this copy may install, and how. Of equal versions, the first one is used. */
export function decide(
  running: string,
  installId: string,
  trustedTeams: string[],
  manifests: UpdateManifest[],
): UpdateDecision {
  const reasons: string[] = []
  const offered = manifests.filter(({ channel, version, paused, rollout }) => {
    const bucket = rolloutBucket(installId, version)
    const against =
      compareVersions(version, running) <= 0
        ? 'is not newer'
        : paused
          ? 'is paused'
          : bucket >= rollout
            ? `is at ${rollout}% (this install is ${bucket})`
            : undefined
    if (against) reasons.push(`${channel} ${version} ${against}`)
    return !against
  })
  const [manifest] = offered.sort((a, b) => compareVersions(b.version, a.version))
  if (!manifest) return { kind: 'none', reason: reasons.join('; ') || 'no release found' }
  const { manualBelow, teamId } = manifest
  if (manualBelow !== undefined && compareVersions(running, manualBelow) < 0) {
    return { kind: 'manual', reason: `${running} is below ${manualBelow}`, manifest }
  }
  if (!trustedTeams.includes(teamId)) {
    return { kind: 'manual', reason: `signed by team ${teamId}, which this app doesn't trust`, manifest }
  }
  return { kind: 'update', manifest }
}

/** Returns a release in the format of the system's installer. */
export function squirrelFeed(version: string, url: string, notes: string, releasedAt: string) {
  const updateTo = { version, name: version, notes, pub_date: releasedAt, url }
  return { currentRelease: version, releases: [{ version, updateTo }] }
}

/** Whether the app's code is in the folder where a built app has it. */
export function isBuiltApp(code: string, resources: string): boolean {
  const [own, built] = [code, resources].map((folder) => folder.replace(/[\\/]+$/, ''))
  return Boolean(own && built) && own === `${built}/app`
}
