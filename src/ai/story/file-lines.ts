import { cachedText, storeText } from '../cache/cache.ts'
import { hash, keyOf } from '../cache/cache-keys.ts'
import { storeLast } from '../cache/earlier.ts'
import type { StoryLine } from '../cache/story-records.ts'
import { linkCheckOut, namesCheckOut } from '../checks/code-names.ts'
import { cut, LIMIT, over, roomFor } from '../checks/lengths.ts'
import { sourceCheckOut } from '../checks/sources.ts'
import { narratesSource, sameWhy } from '../checks/whys.ts'
import { lineText } from '../files/file-kinds.ts'
import { readText } from '../files/worktree-text.ts'
import { storyError } from '../models/answer.ts'
import type { ChangeContext } from '../prompts/change-context.ts'
import { contextLines } from '../prompts/change-context.ts'
import { hunksOf, patchOf, rawPatch } from '../prompts/patches.ts'
import { numberedPaths, promptOf, section } from '../prompts/prompt.ts'
import { type AnsweredFile, filesIn } from './answered-files.ts'
import type { StoryRun } from './story-run.ts'

const PATCH_CHARS = 6000
const BATCH_FILES = 3
const BATCH_CHARS = 16_000
const PARALLEL = 4
const LOCAL_BATCH_FILES = 3
const LOCAL_BATCH_CHARS = 12_000
const SHORTENINGS = 2
// A commit that changed this many files gives a reason for the whole change.
const BROAD = 3

const SHAPE =
  '{"files":[{"path":"...","role":"...","change":"...","why":"...","link":"...","source_kind":"...","source_ref":"...","quote":"..."}]}'

const RULES = `You describe changed files to the developer who reviews them.
Write plain language in sentence case. No hype, no markdown, no words of praise.

role: a noun phrase of at most ${LIMIT.role} characters that says what the file is. Leave out the words "file" and "module".
change: what concretely changed in it, in at most ${LIMIT.change} characters. Begin with a verb in the present tense and name the real functions or types of the diff. Don't repeat the file's name. Of a new file, say what it does. Don't list exports, don't state the obvious, and write nothing that would fit any other file.
why: this file's part in the whole change, in at most ${LIMIT.why} characters. The reason of the whole change belongs to its summary: don't repeat what the pull request or a commit gives as its overall reason, and never give two files the same why.

A why rests on one of two grounds:
1. The diffs: this file serves another changed file. Give that file's path as link, and name in backticks a function, type or field that both diffs contain.
2. Words that people wrote: the conversation, the PR description, or a commit that changed this file. Give source_kind (chat, commit or pr), source_ref (the commit's sha) and quote (their exact words), and use the quote's own words in the why. Cite only a commit that is listed as changing the file; a file marked uncommitted has none.
Never say in a why where the reason was found, and never guess at intent. Without either ground, why is "".

Answer with JSON only, in this shape:
${SHAPE}`

/** `onStep` is called when a request begins or ends. */
export async function writeLines(
  run: StoryRun,
  paths: readonly string[],
  context: ChangeContext,
  onStep: () => void,
): Promise<void> {
  const isLocal = run.settings.local !== undefined
  const sizeOf = (path: string) => rawPatch(run.files.get(path)!.file.hunks, path, PATCH_CHARS).length
  const queue = batches(paths, sizeOf, isLocal)
  const reasons = broadReasons(run, context)
  run.waiting = queue.flat()
  const work = async () => {
    for (let batch = queue.shift(); batch; batch = queue.shift()) {
      run.waiting = run.waiting.slice(batch.length)
      for (const path of batch) run.writing.add(path)
      onStep()
      try {
        await writeBatch(run, batch, context, reasons)
      } catch (error) {
        run.errors.push(storyError(error))
        for (const path of batch) run.failed.add(path)
      }
      for (const path of batch) run.writing.delete(path)
      onStep()
    }
  }
  await Promise.all(Array.from({ length: isLocal ? 1 : PARALLEL }, work))
}

/** Groups files into requests that are small enough for a complete answer. */
export function batches(paths: readonly string[], sizeOf: (path: string) => number, isLocal: boolean): string[][] {
  const [most, room] = isLocal ? [LOCAL_BATCH_FILES, LOCAL_BATCH_CHARS] : [BATCH_FILES, BATCH_CHARS]
  const groups: string[][] = []
  let left = 0
  for (const path of paths) {
    const size = sizeOf(path)
    const last = groups.at(-1)
    if (last && last.length < most && size <= left) last.push(path)
    else {
      groups.push([path])
      left = room
    }
    left -= size
  }
  return groups
}

async function writeBatch(
  run: StoryRun,
  batch: readonly string[],
  context: ChangeContext,
  reasons: readonly string[],
): Promise<void> {
  const { complete, settings } = run
  const answer = await complete(settings, promptFor(run, batch, context), settings.fileModel)
  const entries = filesIn(answer).filter(({ path }) => batch.includes(path))
  for (const entry of await shortened(run, entries)) {
    const line = checked(run, entry, context, reasons)
    run.lines.set(entry.path, line)
    run.failed.delete(entry.path)
    storeText(run.repo, run.files.get(entry.path)!.key, line)
    const lastKey = keyOf.lastFileLine(settings.fileModel, run.worktree, entry.path)
    storeLast(run, lastKey, line, [entry.path])
  }
  for (const path of batch) if (!run.lines.has(path)) run.failed.add(path)
}

function promptFor(run: StoryRun, batch: readonly string[], context: ChangeContext): string {
  const note = (path: string) => (commitsOf(context, path).length > 0 ? '' : ' (uncommitted)')
  const hunks = hunksOf(batch.map((path) => run.files.get(path)!.file))
  const diffs = batch.map((path) => {
    const commits = commitsOf(context, path)
    const by = commits.length > 0 ? `changed by ${commits.join(', ')}` : 'uncommitted'
    return section(`${path} · ${by}`, patchOf(hunks.get(path)!, path, PATCH_CHARS))
  })
  return promptOf(
    RULES,
    `\nDescribe exactly these files:\n${JSON.stringify(batch)}`,
    section('All changed files, in the order a request runs through them', numberedPaths([...run.files.keys()], note)),
    ...contextLines(context),
    ...diffs,
  )
}

const commitsOf = ({ touched }: ChangeContext, path: string) =>
  [...touched].filter(([, files]) => files.includes(path)).map(([sha]) => sha)

async function shortened(run: StoryRun, answered: readonly AnsweredFile[]): Promise<AnsweredFile[]> {
  const { complete, settings } = run
  let entries = [...answered]
  for (let nth = 0; nth < SHORTENINGS; nth++) {
    const long = entries.filter(
      ({ role, change, why }) => over(role, LIMIT.role) || over(change, LIMIT.change) || over(why, LIMIT.why),
    )
    if (long.length === 0) break
    const files = long.map(({ path, role, change, why, link = '', source }) => {
      const { kind = '', ref = '', quote = '' } = source ?? {}
      return { path, role, change, why, link, source_kind: kind, source_ref: ref, quote }
    })
    const prompt = promptOf(
      `Some of these texts are too long. Count characters: role has at most ${LIMIT.role}, change ${LIMIT.change} and why ${LIMIT.why}.`,
      'Shorten what is longer. Keep the meaning and every name from the code, and leave link, quote, source_kind and source_ref as they are.',
      `Answer with JSON only, in the same shape:\n${SHAPE}`,
      `\n${JSON.stringify({ files })}`,
    )
    const shorter = await complete(settings, prompt, settings.fileModel).then(filesIn, () => [])
    entries = entries.map((entry) => {
      const { role, change, why } = shorter.find(({ path }) => path === entry.path) ?? entry
      return { ...entry, role: role || entry.role, change: change || entry.change, why: why || entry.why }
    })
  }
  return entries
}

/** Keeps only what the diff or a quote confirms. */
function checked(run: StoryRun, answered: AnsweredFile, context: ChangeContext, reasons: readonly string[]): StoryLine {
  const { path, link, source: said } = answered
  const { file } = run.files.get(path)!
  const change = cut(answered.change, roomFor(LIMIT.change))
  const isNew = answered.why !== '' && !narratesSource(answered.why)
  const why = isNew && !reasons.some((reason) => sameWhy(answered.why, reason)) ? answered.why : ''
  const source = why && said ? sourceCheckOut(said, context, { why, file: path }) : undefined
  const linked = why && !source && link && linkCheckOut(why, file, run.files.get(link)?.file)
  return {
    role: roleOf(run, answered),
    change: change && namesCheckOut(change, file, readText(run.worktree, path)) ? change : '',
    why: source || linked ? cut(why, roomFor(LIMIT.why)) : '',
    ...(source && { source }),
    ...(linked && { whyLink: link }),
    at: Date.now(),
  }
}

/** Returns the file's known role, unless its exports have changed. */
function roleOf({ repo, settings, files, force }: StoryRun, { path, role }: AnsweredFile): string {
  const { file } = files.get(path)!
  const key = keyOf.fileRole(settings.fileModel, repo, path)
  const exports = [...lineText(file, '+'), ...lineText(file, '-')].filter((text) => /^\s*export\b/.test(text))
  const sig = hash(exports.join('\n'))
  const known = cachedText(repo, key)
  const isSame = known?.sig === sig && file.status !== 'added' && !force
  const found = isSame ? known.role : cut(role, roomFor(LIMIT.role))
  if (found && known?.sig !== sig) storeText(repo, key, { role: found, sig })
  return found
}

/** Returns the reasons for the whole change. A line that only repeats one says nothing about its file. */
function broadReasons({ files }: StoryRun, { prBody, commits, touched }: ChangeContext): string[] {
  const [title = ''] = prBody.split('\n', 1)
  const broad = [...touched].filter(([, paths]) => paths.filter((path) => files.has(path)).length >= BROAD)
  const subjects = broad.flatMap(([sha]) => {
    const line = commits.split('\n').find((text) => text.startsWith(`- ${sha} `))
    return line?.slice(sha.length + 3) ?? []
  })
  return [title, ...subjects].filter(Boolean)
}
