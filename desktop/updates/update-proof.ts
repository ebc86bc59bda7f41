import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { BUNDLE_ID } from '../../common/build-settings.ts'
import type { Shell } from '../shell/shell.ts'
import { UpdateFileError } from './update-download.ts'
import { compareVersions, parseVersion, type UpdateManifest } from './update-policy.ts'

const CODESIGN = '/usr/bin/codesign'

/** The bundle id of an app and the team that signed it. */
interface Signature {
  identifier: string
  team: string | undefined
}

/** Returns the team that signed the running app, or undefined if it isn't signed by one. */
export async function runningTeam(shell: Shell): Promise<string | undefined> {
  try {
    // The executable is in `Contents/MacOS` of the bundle.
    return (await readSignature(shell, dirname(dirname(dirname(shell.facts.program))))).team
  } catch {
    return undefined
  }
}

/**
 * Rejects unless the archive contains this app in the manifest's version, signed by a team that both this build and the
 * manifest name.
 */
export async function verifyApp(
  shell: Shell,
  archive: string,
  trusted: string[],
  { teamId, version }: Pick<UpdateManifest, 'teamId' | 'version'>,
): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'quillo-update-'))
  try {
    const unpacked = await shell.tool('/usr/bin/ditto', ['-x', '-k', archive, folder])
    if (unpacked.status !== 0) throw new Error(firstLine(unpacked))
    const name = readdirSync(folder).find((entry) => entry.endsWith('.app'))
    if (!name) refuse('the update has no app inside')
    const bundle = join(folder, name)
    const checked = await shell.tool(CODESIGN, ['--verify', '--deep', '--strict', bundle])
    if (checked.status !== 0) refuse(`the update's signature is broken: ${firstLine(checked)}`)
    const { identifier, team } = await readSignature(shell, bundle)
    if (identifier !== BUNDLE_ID) refuse(`the update is a different app (${identifier})`)
    if (!team || !trusted.includes(team) || team !== teamId) {
      refuse(`the update is signed by team ${team ?? 'none'}, which Quillo doesn't trust`)
    }
    // The signature of an older version is valid too.
    const own = versionIn(readFileSync(join(bundle, 'Contents/Info.plist'), 'utf8'))
    if (!parseVersion(own) || compareVersions(own, version) !== 0)
      refuse(`the update is version ${own || 'unknown'}, not ${version}`)
    const assessed = await shell.tool('/usr/sbin/spctl', ['--assess', '--type', 'execute', bundle])
    if (assessed.status !== 0) refuse(`Gatekeeper rejected the update: ${firstLine(assessed)}`)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

const versionIn = (list: string) => /<key>CFBundleShortVersionString<\/key>\s*<string>([^<]*)</.exec(list)?.[1] ?? ''

async function readSignature(shell: Shell, bundle: string): Promise<Signature> {
  const shown = await shell.tool(CODESIGN, ['-d', '-v', '--verbose=2', bundle])
  if (shown.status !== 0) throw new Error(firstLine(shown))
  const [, identifier = ''] = /^Identifier=(.*)$/m.exec(shown.err) ?? []
  const [, team] = /^TeamIdentifier=(.*)$/m.exec(shown.err) ?? []
  return { identifier, team: team === 'not set' ? undefined : team }
}

const firstLine = ({ err, status }: { err: string; status: number }): string =>
  err
    .split('\n')
    .find((line) => line.trim())
    ?.trim() ?? `it ended with ${status}`

function refuse(reason: string): never {
  throw new UpdateFileError(reason, false)
}
