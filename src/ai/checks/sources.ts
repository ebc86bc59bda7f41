import { asObject, asText, trimmed } from '../../../common/json-values.ts'
import type { WhySource } from '../../../common/records/story.ts'
import type { ChangeContext } from '../prompts/change-context.ts'
import { norm } from './stems.ts'
import { backedByQuote } from './whys.ts'

const KINDS = ['chat', 'commit', 'pr'] as const
const LEAST_QUOTE = 8
const MOST_QUOTE = 300
const MOST_REF = 40

/** Returns a reason's source if it contains the quote, the quote matches `why`, and the commit changed `file`. */
export function sourceCheckOut(
  source: unknown,
  context: ChangeContext,
  { why, file }: { why?: string; file?: string } = {},
): WhySource | undefined {
  const { kind: said, ref: saidRef, quote: saidQuote } = asObject(source)
  const quote = trimmed(saidQuote)
  if (quote.length < LEAST_QUOTE || (why !== undefined && !backedByQuote(why, quote))) return undefined

  const pools = { chat: context.chat, commit: context.commits, pr: context.prBody }
  const words = norm(quote)
  const isQuotedIn = (text: string) => words !== '' && norm(text).includes(words)
  const kinds = KINDS.filter((each) => each === said)
  const kind = (kinds.length > 0 ? kinds : KINDS).find((each) => isQuotedIn(pools[each]))
  if (!kind) return undefined

  let ref = asText(saidRef).slice(0, MOST_REF)
  if (kind === 'commit' && file !== undefined) {
    const commits = context.commits
      .split(/^(?=- [0-9a-f]{4,40} )/m)
      .filter(isQuotedIn)
      .flatMap((text) => /^- ([0-9a-f]{4,40}) /.exec(text)?.[1] ?? [])
      .filter((id) => [...context.touched].some(([other, files]) => sameCommit(id, other) && files.includes(file)))
    if (commits.length === 0) return undefined
    if (!ref || !commits.some((id) => sameCommit(id, ref))) ref = commits[0]!
  }
  return { kind, ...(ref && { ref }), quote: quote.slice(0, MOST_QUOTE) }
}

/** Commit ids may be abbreviated. */
const sameCommit = (one: string, other: string) => one.startsWith(other) || other.startsWith(one)
