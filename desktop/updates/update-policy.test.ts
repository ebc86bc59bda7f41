import { expect, test } from 'vitest'
import { compareVersions, decide, parseManifest, rolloutBucket, type UpdateManifest } from './update-policy.ts'

const file = { url: 'https://example.com/a.zip', sha256: 'a'.repeat(64), size: 10 }
const told = {
  schema: 1,
  channel: 'stable',
  arch: 'arm64',
  version: '0.3.0',
  releasedAt: '2026-05-01T10:00:00Z',
  notes: 'n'.repeat(3000),
  zip: file,
  dmg: file,
  teamId: 'ABCDE12345',
  rollout: 100,
  paused: false,
  extra: true,
}

test('sorts versions by age', () => {
  const inOrder = [
    '1.0.0-1',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0',
    '1.0.1',
    '1.2.0',
  ]
  expect([...inOrder].reverse().sort(compareVersions)).toEqual(inOrder)
  expect(compareVersions('v1.2.3+build.5', ' 1.2.3')).toBe(0)
  expect(() => compareVersions('1.0.0', '01.2.3')).toThrow('Not a version: 01.2.3')
})

test('reads the known fields of a manifest, and rejects it if one is invalid', () => {
  const { extra: _, ...known } = told
  expect(parseManifest(told, 'stable', 'arm64')).toEqual({ ...known, notes: 'n'.repeat(2000) })
  for (const [change, refusal] of [
    [{ schema: 2 }, 'unknown schema 2'],
    [{ channel: 'beta' }, 'channel is beta, expected stable'],
    [{ version: '0.3.0-beta.1' }, 'a prerelease in the stable channel'],
    [{ releasedAt: 'soon' }, 'bad releasedAt'],
    [{ zip: { ...file, url: 'http://example.com/a.zip' } }, 'bad zip'],
    [{ dmg: { ...file, size: 10.5 } }, 'bad dmg'],
    [{ teamId: 'abcde12345' }, 'bad teamId'],
    [{ rollout: 100.5 }, 'bad rollout'],
    [{ manualBelow: 'old' }, 'bad manualBelow'],
  ] as const) {
    expect(parseManifest({ ...told, ...change }, 'stable', 'arm64')).toBe(refusal)
  }
  expect(parseManifest([told], 'stable', 'arm64')).toBe('not an object')
})

test('selects the newest available release, and requires manual installation where necessary', () => {
  const release = (version: string, change: Partial<UpdateManifest> = {}) =>
    ({ ...told, notes: '', version, channel: version.includes('-') ? 'beta' : 'stable', ...change }) as UpdateManifest
  const decided = (...manifests: UpdateManifest[]) => {
    const decision = decide('0.3.0-beta.1', 'me', ['ABCDE12345'], manifests)
    return [decision.kind, 'manifest' in decision ? decision.manifest.version : decision.reason]
  }
  expect(decided(release('0.3.0-beta.2'), release('0.3.0'))).toEqual(['update', '0.3.0'])
  expect(decided(release('0.4.0-beta.1'), release('0.3.0'))).toEqual(['update', '0.4.0-beta.1'])
  expect(decided(release('0.4.0-beta.1', { paused: true }), release('0.3.0'))).toEqual(['update', '0.3.0'])
  expect(decided(release('0.3.0', { manualBelow: '0.3.0' }))).toEqual(['manual', '0.3.0'])
  expect(decided(release('0.3.0', { teamId: 'ZZZZZ12345' }))).toEqual(['manual', '0.3.0'])
  expect(decided()).toEqual(['none', 'no release found'])
  const bucket = rolloutBucket('me', '0.3.0')
  expect(decided(release('0.3.0', { rollout: bucket }), release('0.2.0'))).toEqual([
    'none',
    `stable 0.3.0 is at ${bucket}% (this install is ${bucket}); stable 0.2.0 is not newer`,
  ])
})
