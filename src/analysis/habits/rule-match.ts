import type { AgentRule, RuleMatch } from '../../../common/records/atlas.ts'
import { quoted } from '../../packs/contract.ts'

/** A variant, identified by the words that written rules use for it. */
export interface Named {
  kw: readonly string[]
}

// These are also English words, so they count only as code: "the console", "got it", "at the same moment".
const CODE_ONLY_KW = new Set(['moment', 'got', 'fetch', 'console', 'yup', 'requests', 'settings', 'arrow'])

const DIRECTIVE = /\b(?:use|uses|using|never|prefer|prefers|only|avoid|don['’]?t|do not|must|always|instead|should)\b/gi
const CONDITION =
  /\b(?:only when|only if|unless|except (?:for|when)|is fine for|is ok for|when the \w+ (?:exposes|supports))\b/gi
const NEGATION =
  /\b(?:never|don['’]?t|do not|avoid|instead of|rather than|forbidden|banned)\b|\b(?:no|not)(?=\s)|(?<=\bprefer\b.*)\bover\b/gi
// "Don't use axios, use fetch": the text from here on is no longer negated.
const TURN = /(?:[,;:.]\s|\s-+\s|[–—]|\b(?:and|but)\s)[\s*_]*(?:use|prefer|always|must)\b/i
// Words that may follow a forbidden name. Any other word makes the name longer: "avoid duplicating logger fields" and
// "never use Prisma transactions" forbid something else.
const MAY_FOLLOW = new Set(
  `in for when where while at to from on or nor and as by with within without outside inside directly anywhere here there except
  unless if is are because since but over instead rather that which call calls statement statements query queries client clients
  library package module class classes usage import imports method methods function functions file files object objects block blocks yourself
  again anymore only`.split(/\s+/),
)
const SENTENCE_END = /(?<=[.!?])\s+(?=[A-Z`*"(])/

const CONDITION_WITHIN = 45
const NEGATION_WITHIN = 60
const LONGEST_QUOTE = 240

/** Returns the rules that mention a variant, each with its full text and its stance. */
export function rulesFor(rules: readonly AgentRule[], variant: Named, concern: string): RuleMatch[] {
  return rules.flatMap((rule) => {
    const named = firstNamed(rule.text, variant.kw)
    const stance = named && stanceOn(rule.text, named)
    return stance ? [{ ...rule, stance, concern }] : []
  })
}

/** Returns the rules that direct the use of a variant, reduced to the sentences about it. */
export function matchRules(rules: readonly AgentRule[], variant: Named, concern: string): RuleMatch[] {
  return rulesFor(rules, variant, concern)
    .filter(({ text }) => ruleScore(text, variant.kw) > 0)
    .map((match) => ({ ...match, text: ruleSentences(match.text, variant.kw) }))
}

/** Returns how strongly a text directs the use of the keywords; 0 if it doesn't. */
export function ruleScore(text: string, keywords: readonly string[]): number {
  const scores = sentencesOf(text).map((sentence) => {
    const named = keywords.filter((keyword) => isNamedIn(sentence, keyword)).length
    const directives = sentence.match(DIRECTIVE)?.length ?? 0
    return named > 0 && directives > 0 ? named + directives : 0
  })
  return Math.max(...scores)
}

// Text that may precede a name: quotes, its owner as in `crypto.randomUUID()`, and other names in a list.
const NAME_STARTS = String.raw`(?:['"${'`'}*_]*[\w$.@/()-]+['"${'`'}*_]*(?:,\s+(?:(?:and|or|nor)\s+)?|\s+(?:and|or|nor)\s+))*['"${'`'}(*_]*(?:[\w$@-]+[./])*$`
const NEVER = String.raw`\b(?:never|don['’]?t|do not|avoid|no|not|instead of|rather than|forbidden:?|banned:?)`
const VERBS =
  '(?:call|import|add|read|throw)(?:ing)?|use|using|write|writing|create|creating|introduce|introducing|from'
// "Never use …", "don't add any …", "… instead of …", "prefer … over …"
const FORBIDS = new RegExp(
  String.raw`(?:${NEVER}|(?<=\bprefer\b.*)\bover)\s+(?:(?:${VERBS}|ever|with|an?|any|the|plain|new)\s+)*${NAME_STARTS}`,
  'i',
)
const NOT_OPTIONAL = String.raw`(?<!\b(?:may|can|could|might)\s(?:\w+\s)?)`
const DO_WITH = String.raw`(?:^|[;:,]\s)\W*\w+(?:\s\w+)?\swith`
// "Use …", "always the shared …", "log with …", but not "may still use …"
const ASKS = new RegExp(
  String.raw`(?:${NOT_OPTIONAL}\b(?:use|using|prefer|always|must|only|via|through)|${DO_WITH})\s+(?:(?:use|using|prefer|throw|only|the|our|an?|own|shared|existing|custom)\s+)*${NAME_STARTS}`,
  'i',
)
const ONLY = /^[\w.$*()'"`]*\s+only\b(?!\s+(?:when|if))/i

// "`logger.error()`"
const MEMBER = /^\.(\w+)/

/**
 * Whether a text forbids exactly what the keywords name, in one of these files, and not just a certain use of it. A
 * single method is only forbidden if `code` calls it.
 */
export const forbidsIn = (paths: readonly string[], text: string, keywords: readonly string[], code = ''): boolean =>
  namings(text, keywords).some(
    (naming) =>
      FORBIDS.test(naming.before) &&
      !isLonger(naming.after) &&
      holdsIn(paths, naming) &&
      (!code || code.includes(MEMBER.exec(naming.after)?.[0] ?? '')),
  )

// "Use `logger.exception()` when …" says nothing about other logs.
const IN_ONE_CASE =
  /^(?:\.\w+[\w.$*()'"`]*\s+(?:for|in|inside|on)(?!\s+(?:all|any|every|logging|logs)\b)|[\w.$*()'"`]*\s+(?:when|if))\b/i

/**
 * Whether a text requires exactly what the keywords name, in one of these files, so that an alternative violates it.
 * Most sentences only mention things.
 */
export const asksIn = (paths: readonly string[], text: string, keywords: readonly string[]): boolean =>
  namings(text, keywords).some(
    (naming) =>
      // A condition names what is required otherwise: the ORM in "raw SQL only when the ORM can't".
      naming.before.search(CONDITION) !== -1 ||
      ((ASKS.test(naming.before) || ONLY.test(naming.after)) &&
        !isLonger(naming.after) &&
        !IN_ONE_CASE.test(naming.after) &&
        holdsIn(paths, naming)),
  )

// "… in services", "… calls inside `apps/web`", and "In `apps/web`, …"
const IN_PLACE = String.raw`(?:in|inside|within|from)\s+(?:(?:the|any|your|our|new|all|an?)\s+)*['"${'`'}]?([\w/.-]+)`
const PLACE_AFTER = new RegExp(String.raw`^[\w.$*()'"${'`'}]*\s+(?:\w+\s+)?${IN_PLACE}`, 'i')
const PLACE_BEFORE = new RegExp(String.raw`^\W*${IN_PLACE}`, 'i')
// "The back-end uses …"
const HALF =
  /(?:^|[—–:*-]\s+)(?:the\s+)?(back-?end|front-?end|server|client)s?\s+(?:code\s+)?(?:must|should|uses?|never)\b/i
const EVERYWHERE =
  /^(?:app|application|code|codebase|production|project|repo|repository|source|src|typescript|javascript|python|go|react)$/i

/** Whether a sentence applies to one of these files. It may name a place before or after the keyword. */
function holdsIn(paths: readonly string[], { before, after }: Naming): boolean {
  const [, place = ''] = PLACE_AFTER.exec(after) ?? PLACE_BEFORE.exec(before) ?? HALF.exec(before) ?? []
  const plain = (text: string) => text.toLowerCase().replace(/(back|front)-end/g, '$1end')
  const name = plain(place).replace(/(?:s?[/.]*)$/, '')
  return EVERYWHERE.test(place) || paths.some((path) => plain(path).includes(name))
}

/** The text around a keyword in its sentence. */
interface Naming {
  before: string
  after: string
}

function namings(text: string, keywords: readonly string[]): Naming[] {
  return sentencesOf(text).flatMap((sentence) =>
    keywords.flatMap((keyword) => {
      const places = keywordCounts(sentence, keyword) ? sentence.matchAll(wholeWord(keyword)) : []
      return Array.from(places, ({ 0: name, index }) => ({
        before: sentence.slice(0, index),
        after: sentence.slice(index + name.length),
      }))
    }),
  )
}

interface Span {
  start: number
  end: number
}

/** Returns the position of the first of these keywords that the text contains. */
function firstNamed(text: string, keywords: readonly string[]): Span | undefined {
  for (const keyword of keywords) {
    const [found] = text.matchAll(wholeWord(keyword))
    if (found && keywordCounts(text, keyword)) return { start: found.index, end: found.index + found[0].length }
  }
  return undefined
}

const wholeWord = (keyword: string): RegExp =>
  new RegExp(`(?<!\\w)${patternOf(keyword)}${/[a-z0-9]$/i.test(keyword) ? '(?=s?(?:\\W|$))' : ''}`, 'gi')

/** Whether the next word is part of the name, as in "logger fields". */
function isLonger(after: string): boolean {
  const [, next] = /^[\w.$*()'"`]*\s+([a-z]+)/.exec(after) ?? []
  return !!next && !MAY_FOLLOW.has(next)
}

/** Returns undefined if the text forbids something else. */
function stanceOn(text: string, { start, end }: Span): RuleMatch['stance'] | undefined {
  const conditions = [...text.matchAll(CONDITION)].map(({ index }) => index)
  if (conditions.some((at) => at >= end && at < end + CONDITION_WITHIN)) return 'conditional'
  const isForbidden = [...text.matchAll(NEGATION)].some(({ 0: negation, index }) => {
    const between = text.slice(index + negation.length, start)
    return index < start && index >= start - NEGATION_WITHIN && !TURN.test(between)
  })
  if (!isForbidden || conditions.some((at) => at < start)) return 'prefers'
  return isLonger(text.slice(end)) ? undefined : 'forbids'
}

/** Returns the sentences that contain a keyword, or the whole text if there are none. */
function ruleSentences(text: string, keywords: readonly string[]): string {
  const sentences = sentencesOf(text).filter((sentence) => keywords.some((keyword) => isNamedIn(sentence, keyword)))
  const quote = sentences.join(' ') || text
  return quote.length > LONGEST_QUOTE ? `${quote.slice(0, LONGEST_QUOTE - 1).replace(/\s+\S*$/, '')}…` : quote
}

const sentencesOf = (text: string): string[] => text.split(SENTENCE_END)

const isNamedIn = (sentence: string, keyword: string): boolean =>
  kwRe(keyword).test(sentence) && keywordCounts(sentence, keyword)

/** Matches a keyword that isn't part of a path or a dotted name. */
const kwRe = (keyword: string): RegExp => new RegExp(`(?<![\\w/.-])${patternOf(keyword)}(?!\\w*/)`, 'i')

/** A star at the start of a keyword matches any beginning of a word. */
const patternOf = (keyword: string): string =>
  keyword.startsWith('*') ? `\\w*${quoted(keyword.slice(1))}` : quoted(keyword)

const keywordCounts = (text: string, keyword: string): boolean =>
  !CODE_ONLY_KW.has(keyword.toLowerCase()) || namesAsCode(text, keyword)

/** Whether the keyword occurs as code: in backticks, as a call, before a member, or as an imported module. */
function namesAsCode(text: string, keyword: string): boolean {
  const word = `(?<![\\w$.-])${quoted(keyword)}`
  const inSpan = new RegExp(`${word}(?![\\w-])`, 'i')
  return (
    [...text.matchAll(/`([^`]+)`/g)].some(([, span = '']) => inSpan.test(span)) ||
    new RegExp(`${word}(?:\\(|\\.[a-z_$])|['"]${quoted(keyword)}['"/]`, 'i').test(text)
  )
}
