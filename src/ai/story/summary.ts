import { asList, asObject, asObjects, type JsonObject, trimmed } from '../../../common/json-values.ts'
import type { StoryBullet } from '../../../common/records/story.ts'
import { storeText } from '../cache/cache.ts'
import { keyOf } from '../cache/cache-keys.ts'
import { storeLast } from '../cache/earlier.ts'
import type { StorySummary } from '../cache/story-records.ts'
import { type Fact, mentionsFact, mustMention } from '../checks/facts.ts'
import { cut, LIMIT, over, roomFor } from '../checks/lengths.ts'
import { sourceCheckOut } from '../checks/sources.ts'
import { narratesSource } from '../checks/whys.ts'
import { askJson, objectWith, parseJson } from '../models/answer.ts'
import type { ChangeContext } from '../prompts/change-context.ts'
import { contextLines } from '../prompts/change-context.ts'
import { numberedPaths, promptOf, section } from '../prompts/prompt.ts'
import type { StoryRun } from './story-run.ts'

const MOST_BULLETS = 3
const SHORTENINGS = 2

const SHAPE =
  '{"summary":"...","why":"...","source_kind":"...","source_ref":"...","quote":"...","bullets":[{"text":"...","files":["..."]}]}'

const RULES = `You sum up a change for the developer who reviews it.
Write plain language in sentence case. No hype, no markdown.

summary: what people or the system can do now, in at most ${LIMIT.summary} characters. It is not a list of files. Lead with what matters most to a reviewer: who gains or loses access to what, and what no longer happens.
why: the reason for the change, in at most ${LIMIT.prWhy} characters, only when the conversation, a commit or the PR description states it. Give source_kind (chat, commit or pr), source_ref (a commit's sha) and quote (the exact words, copied), use the quote's own words, and never say where they were found. When nobody states a reason, why and quote are "".
bullets: up to ${MOST_BULLETS} notable parts of the change, each at most ${LIMIT.bullet} characters long, with files, the paths that it covers.

Answer with JSON only, in this shape:
${SHAPE}`

/** Does nothing if the answer has no summary. */
export async function writeSummary(run: StoryRun, context: ChangeContext): Promise<void> {
  const { files, repo, worktree } = run
  const facts = await mustMention(
    run.analysis.files.filter((file) => !file.unread && ['code', 'deleted'].includes(files.get(file.path)?.kind ?? '')),
  )
  const prompt = promptFor(run, context, facts)
  const first = await askJson((anew) => ask(run, prompt, anew || run.settings.anew), objectWith('summary'))
  const summary = summaryFrom(await shortened(run, await withFacts(run, prompt, first, facts)), run, context)
  if (!summary) return
  run.summary = summary
  run.isStale = false
  // A summary without any line about the files is a guess. Don't store it, so that the next attempt writes another.
  if (run.failed.size > 0 && run.lines.size === 0) return
  storeText(repo, run.summaryKey, summary)
  storeLast(run, keyOf.lastSummary(worktree), summary, [...files.keys()])
}

const ask = ({ complete, settings }: StoryRun, prompt: string, anew = settings.anew) =>
  complete({ ...settings, anew }, prompt, settings.model)

/** Errors are ignored, since this would only improve an existing answer. */
const askAgain = async (run: StoryRun, prompt: string): Promise<JsonObject | undefined> => {
  try {
    const answer = asObject(parseJson(await ask(run, prompt)))
    return trimmed(answer.summary) ? answer : undefined
  } catch {
    return undefined
  }
}

function promptFor({ files, lines }: StoryRun, context: ChangeContext, facts: readonly Fact[]): string {
  const told = (path: string) => {
    const { fixed, kind } = files.get(path)!
    const text = lines.get(path)?.change || (kind === 'deleted' ? 'Deleted' : fixed)
    return text ? `: ${text}` : ''
  }
  const must = facts.map(({ text }) => text).join('\n')
  return promptOf(
    RULES,
    section(
      'Must be mentioned',
      must &&
        `The summary or a bullet covers each of these by what it changes for people. A call or branch that was removed is something that no longer happens; an access check changes who can do what.\n${must}`,
    ),
    section('Changed files, in the order a request runs through them', numberedPaths([...files.keys()], told)),
    ...contextLines(context),
  )
}

/** Asks again if the answer leaves out facts. */
async function withFacts(
  run: StoryRun,
  prompt: string,
  answer: JsonObject,
  facts: readonly Fact[],
): Promise<JsonObject> {
  const said = [trimmed(answer.summary), ...bulletsOf(answer).map(({ text }) => text)].join(' ')
  const missing = facts.filter(({ name }) => !mentionsFact(said, name))
  if (!trimmed(answer.summary) || missing.length === 0) return answer
  const again = promptOf(
    prompt,
    `\nYour last answer leaves out: ${missing.map(({ text }) => text).join('; ')}.`,
    'Write it again, so that the summary or a bullet covers each of them. Your last answer was:',
    JSON.stringify(answer),
  )
  return (await askAgain(run, again)) ?? answer
}

async function shortened(run: StoryRun, answered: JsonObject): Promise<JsonObject> {
  let answer = answered
  const isLong = () =>
    over(trimmed(answer.summary), LIMIT.summary) ||
    over(trimmed(answer.why), LIMIT.prWhy) ||
    bulletsOf(answer).some(({ text }) => over(text, LIMIT.bullet))
  for (let nth = 0; nth < SHORTENINGS && trimmed(answer.summary) && isLong(); nth++) {
    const shorter = await askAgain(
      run,
      promptOf(
        `Some of these texts are too long. Count characters: summary has at most ${LIMIT.summary}, why ${LIMIT.prWhy} and the text of a bullet ${LIMIT.bullet}.`,
        "Shorten what is longer. Keep the meaning and every name from the code, and leave quote, source_kind, source_ref and each bullet's files as they are.",
        `Answer with JSON only, in the same shape:\n${SHAPE}`,
        `\n${JSON.stringify(answer)}`,
      ),
    )
    if (!shorter) break
    answer = { ...answer, ...shorter }
  }
  return answer
}

/** Returns the valid parts of an answer. */
function summaryFrom(answer: JsonObject, { files }: StoryRun, context: ChangeContext): StorySummary | undefined {
  const summary = trimmed(answer.summary)
  if (!summary) return undefined
  const why = trimmed(answer.why)
  const said = { kind: answer.source_kind, ref: answer.source_ref, quote: answer.quote }
  const whySource = why && !narratesSource(why) ? sourceCheckOut(said, context, { why }) : undefined
  const bullets = bulletsOf(answer)
    .filter(({ text }) => text !== '')
    .slice(0, MOST_BULLETS)
    .map((bullet) => ({
      text: cut(bullet.text, roomFor(LIMIT.bullet)),
      files: bullet.files.filter((path) => files.has(path)),
    }))
  return {
    inputs: inputsOf(context),
    summary: cut(summary, roomFor(LIMIT.summary)),
    ...(whySource && { why: cut(why, roomFor(LIMIT.prWhy)), whySource }),
    ...(bullets.length > 0 && { bullets }),
    at: Date.now(),
  }
}

function inputsOf({ commits, prBody, chat }: ChangeContext): string[] {
  const count = commits.split('\n').filter((line) => /^- [0-9a-f]{4,40} /.test(line)).length
  const told = [
    count > 0 && `${count} commit${count === 1 ? '' : 's'}`,
    prBody && 'PR description',
    chat && 'agent chat',
  ]
  return ['diff', ...told.filter((text) => typeof text === 'string' && text !== '')] as string[]
}

const bulletsOf = ({ bullets }: JsonObject): StoryBullet[] =>
  asObjects(bullets).map(({ text, files }) => ({
    text: trimmed(text),
    files: asList(files).filter((path) => typeof path === 'string'),
  }))
