import { asObjects, trimmed } from '../../../common/json-values.ts'
import type { ImpactLines } from '../../../common/records/explanations.ts'
import type { Impact } from '../../../common/records/findings.ts'
import { cachedText, storeText } from '../cache/cache.ts'
import { type CacheKey, keyOf } from '../cache/cache-keys.ts'
import { isGrounded } from '../checks/grounding.ts'
import { cut, LIMIT, roomFor, visibleLength } from '../checks/lengths.ts'
import { readText } from '../files/worktree-text.ts'
import { askJson, objectWith } from '../models/answer.ts'
import { askModel } from '../models/model-client.ts'
import { hunksOf, patchOf, rawPatch } from '../prompts/patches.ts'
import { promptOf, section } from '../prompts/prompt.ts'
import { shownLines } from '../prompts/shown-lines.ts'
import type { WriteOptions } from '../prompts/write-options.ts'

const MOST_FILES = 10
const MOST_SITES = 4
const AROUND = 3
const DIFF_CHARS = 5000
// Longer texts make more than one point. They are dropped, not cut.
const MOST_CHARS = roomFor(2 * LIMIT.impact)

/** An unchanged file that behaves differently now. */
interface Affected {
  path: string
  /** Path of the changed file that it uses. `names` are the symbols that it uses from there. */
  uses: string
  names: string[]
  callSites: string
  diff: string
  key: CacheKey<{ text: string }>
}

/** Explains what is different for unchanged files. Without `generate`, `missing` counts those without a cached text. */
export async function impactLines(
  options: Omit<WriteOptions, 'context'> & { generate: boolean },
): Promise<ImpactLines> {
  const { repo, settings, generate, complete = askModel } = options
  const lines: Record<string, string> = {}
  const missing: Affected[] = []
  for (const file of affectedFiles(options)) {
    const known = cachedText(repo, file.key)
    if (!known) missing.push(file)
    else if (known.text) lines[file.path] = known.text
  }
  if (!generate || missing.length === 0) return { lines, missing: missing.length }

  const prompt = promptOf(RULES, ...missing.map(sectionFor))
  const answer = await askJson(
    (anew) => complete({ ...settings, anew }, prompt, settings.fileModel),
    objectWith('files'),
  )
  const entries = asObjects(answer.files)
  for (const file of missing) {
    const { text } =
      entries.find(({ path }) => path === file.path) ??
      entries.find(({ path }) => typeof path === 'string' && path !== '' && file.path.endsWith(`/${path}`)) ??
      {}
    const kept = checked(trimmed(text).replace(/\.$/, ''), file)
    // Store empty texts too, so that the model isn't asked again about the same code.
    storeText(repo, file.key, { text: kept })
    if (kept) lines[file.path] = kept
  }
  return { lines, missing: 0 }
}

function affectedFiles({ worktree, analysis, settings }: Omit<WriteOptions, 'context'>): Affected[] {
  const changed = hunksOf(analysis.files)
  const nodes = analysis.nodes.filter((node) => node.type === 'file')
  const affected = nodes.flatMap(({ file, impact }) =>
    impact && impact.kind !== 'unaffected' ? { path: file, impact } : [],
  )
  return affected.slice(0, MOST_FILES).map(({ path, impact }) => {
    const { uses, symbols } = impact
    const hunks = changed.get(uses) ?? []
    const text = readText(worktree, path).split('\n')
    const rawSites = callSites(symbols, (from, to) => text.slice(from, to))
    return {
      path,
      uses,
      names: [...new Set(symbols.map(({ name }) => name))],
      callSites: callSites(symbols, (from, to) => shownLines(text, from, to)),
      diff: patchOf(hunks, uses, DIFF_CHARS),
      key: keyOf.impactLine(settings.fileModel, path, rawSites, rawPatch(hunks, uses, DIFF_CHARS)),
    }
  })
}

function callSites(symbols: Impact['symbols'], linesOf: (from: number, to: number) => string[]): string {
  const sites = symbols.slice(0, MOST_SITES).map(({ line }) => {
    const from = Math.max(line - 1 - AROUND, 0)
    return linesOf(from, line + AROUND)
      .map((text, at) => `${from + at + 1}: ${text}`)
      .join('\n')
  })
  return sites.join('\n…\n')
}

const RULES = `You tell a reviewer what a change means for files that it doesn't edit.
Write plain language. No hype, no markdown but backticks around names from the code.

text: one sentence of at most ${LIMIT.impact} characters on what behaves differently for that file because of the change, seen from that file. Name in backticks the function that it calls, as in: Orders without items now get an error from \`totalOf\`
Say only what the diff and the call sites show. When the edit can't change anything for a file (a rename it doesn't use, a comment), text is "".

Answer with JSON only, in this shape:
{"files":[{"path":"...","text":"..."}]}`

const sectionFor = ({ path, uses, names, callSites, diff }: Affected) =>
  section(
    path,
    `Uses ${names.map((name) => `\`${name}\``).join(', ')} from ${uses}\nWhere:\n${callSites}\nWhat changed in ${uses}:\n${diff}`,
  )

function checked(text: string, { path, callSites, diff }: Affected): string {
  if (text === '') return ''
  const holds = /`[^`]+`/.test(text) && isGrounded(text, `${callSites}\n${diff}`) && visibleLength(text) <= MOST_CHARS
  if (holds) return cut(text, roomFor(LIMIT.impact))
  console.log(`[quillmap] left out what was written on ${path}: ${text.slice(0, 300)}`)
  return ''
}
