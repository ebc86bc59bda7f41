import { basename } from 'node:path/posix'
import { setImmediate as turn } from 'node:timers/promises'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { Risk } from '../../../common/records/risks.ts'
import { hideKeys, isSecretFile, secretOn } from '../../base/secrets.ts'
import { hash } from '../cache/cache-keys.ts'
import { isTestPath } from '../files/shipped.ts'
import type { ReviewedFiles } from './code/excerpts.ts'

// Placeholders in documentation. Real keys don't contain such character sequences.
const PLACEHOLDER = /example|sample|dummy|fake|placeholder|your[_-]|x{6}|0{8}|redacted|1234567|abcdefg/i

// Number of lines between two yields to the event loop.
const LINES_AT_ONCE = 500

interface AddedLine {
  line: number
  hunk: number
}

/** Finds added keys and credentials files, at most one per file. Models can't, since secrets are hidden in prompts. */
export async function secretRisks({ order, hunks, kinds, added }: ReviewedFiles): Promise<Risk[]> {
  const risks: Risk[] = []
  for (const path of order) {
    const kind = kinds.get(path)
    if (kind === 'deleted') continue
    await turn()
    const isTest = kind === 'test' || isTestPath(path)
    const find = isSecretFile(path) ? credentialsIn : keyIn
    risks.push(...(await find(path, hunks.get(path) ?? [], { isTest, isNew: added.has(path) })))
  }
  return risks
}

interface About {
  isTest: boolean
  isNew: boolean
}

async function credentialsIn(path: string, hunks: readonly DiffHunk[], { isTest, isNew }: About): Promise<Risk[]> {
  const name = `\`${basename(path)}\``
  const [secret, first] = await search(hunks, holdsSecret, () => isNew)
  if (secret) {
    const text = `${name} holds a secret and is part of this change, so anyone who can read the repository can use it.`
    return [riskAt(path, secret, isTest ? 'check' : 'must', 'Credentials committed', text)]
  }
  const text = `${name} is a file for credentials and is new in this change; check it holds no real ones.`
  return first ? [riskAt(path, first, 'check', 'Secrets file committed', text)] : []
}

async function keyIn(path: string, hunks: readonly DiffHunk[], { isTest }: About): Promise<Risk[]> {
  const isLive = (text: string) => secretOn(text) === 'live'
  const [live, possible] = await search(hunks, isLive, (text) => !isTest && holdsSecret(text))
  const place = ({ line }: AddedLine) => `Line ${line} of \`${basename(path)}\``
  if (live) {
    const text = `${place(live)} holds a key in a known format, so anyone who can read the repository can use it.`
    return [riskAt(path, live, isTest ? 'check' : 'must', 'A key is written in the code', text)]
  }
  if (!possible) return []
  const text = `${place(possible)} assigns what looks like a secret; check it isn't a real one.`
  return [riskAt(path, possible, 'check', 'Possible secret in the code', text)]
}

const holdsSecret = (text: string) => secretOn(text) !== undefined || hideKeys(text) !== text

/** Returns the first certain line, or else the first doubtful one. Ignores placeholders and moved lines. */
async function search(
  hunks: readonly DiffHunk[],
  isCertain: (text: string) => boolean,
  isDoubtful: (text: string) => boolean,
): Promise<[certain?: AddedLine, doubtful?: AddedLine]> {
  const removed = new Set<string>()
  for (const { lines } of hunks) for (const { t, text } of lines) if (t === '-') removed.add(text.trim())
  let doubtful: AddedLine | undefined
  let seen = 0
  for (const [hunk, { lines }] of hunks.entries()) {
    for (const { t, text, newNo: line } of lines) {
      if (++seen % LINES_AT_ONCE === 0) await turn()
      if (t !== '+' || !line || removed.has(text.trim()) || PLACEHOLDER.test(text)) continue
      if (isCertain(text)) return [{ line, hunk }]
      if (!doubtful && isDoubtful(text)) doubtful = { line, hunk }
    }
  }
  return [undefined, doubtful]
}

function riskAt(file: string, { line, hunk }: AddedLine, tier: Risk['tier'], headline: string, text: string): Risk {
  // The key doesn't contain the line, so the user's verdict stays valid if the secret moves.
  const key = hash(`secret|${file}|${tier}`).slice(0, 16)
  return { tier, kind: 'security', headline, text, cite: [{ file, line }], file, hunks: [hunk], key, by: 'quillo' }
}
