import type { WalkPart } from '../../../common/records/walkthrough.ts'
import { safeStart } from '../../base/secrets.ts'
import type { ChangeContext } from '../prompts/change-context.ts'
import { promptOf, section } from '../prompts/prompt.ts'
import { citeKey } from '../prompts/sent.ts'
import { RISK_PROMPTS } from './risk-rules.ts'
import type { FoundRisk } from './risk-types.ts'

const MOST_CHARS = { request: 1500, description: 1500, commits: 1000, agent: 1000 }
const MOST_PATHS = 150

const FIND_FORMAT = `Return JSON only: {"risks":[{"tier":"must|check","kind":"security|data|money|breaks|behavior","headline":"...","text":"...","verify":"...","areas":["H3"],"cite":["src/a.ts:42"]}]}
Only what this change introduces. Nothing that counts is a good answer: {"risks":[]}`

const VERIFY_FORMAT = `Return JSON only, one entry per report, in order:
{"verdicts":[{"id":1,"verdict":"real|not_real|unsure","because":"under 120 characters","because_cite":"path:line or empty","tier":"must|check","kind":"security|data|money|breaks|behavior","headline":"...","text":"...","verify":"...","cite":["path:line"]}]}`

interface CodeShown {
  diffs: string
  /** Code around the change. */
  pack: string
  /** `shown` are the paths of the files in `diffs`, `changed` those of the whole change. */
  shown: readonly string[]
  changed: readonly string[]
}

export function findPrompt({
  part,
  context,
  known,
  diffs,
  pack,
  shown,
  changed,
}: CodeShown & {
  part?: WalkPart
  context: Pick<ChangeContext, 'commits' | 'prBody' | 'chat'>
  /** Problems that the user already knows. */
  known: readonly string[]
}): string {
  return promptOf(
    RISK_PROMPTS.find.join('\n\n'),
    part &&
      `\nThis is one part of a larger change, about "${part.title}": ${part.goal}\nOnly this part's diffs are shown. [C] items can come from the rest of the change.`,
    ...intentLines(context),
    section('Already shown to the reviewer', known.map((each) => `- ${each}`).join('\n')),
    section(AROUND, pack),
    part && restOfChange(changed, shown),
    section('Diffs, each area marked [H<n>], lines numbered', diffs),
    FIND_FORMAT,
  )
}

export function checkPrompt({
  reports,
  evidence,
  diffs,
  pack,
  shown,
  changed,
}: CodeShown & { reports: readonly FoundRisk[]; evidence: string }): string {
  return promptOf(
    RISK_PROMPTS.verify.join('\n\n'),
    section('Reports', reports.map(reportLine).join('\n')),
    section('Evidence (code as it is with this change, numbered)', evidence),
    section(AROUND, pack),
    restOfChange(changed, shown),
    section('Diffs, those of the reports first, lines numbered', diffs),
    VERIFY_FORMAT,
  )
}

const AROUND = 'Code around the change (as it is with this change)'

function reportLine({ kind, tier, headline, text, verify, cite, file, standing }: FoundRisk, at: number): string {
  const cites = cite.map(citeKey).join(', ') || 'nothing'
  return [
    `${at + 1}. [${kind}, proposed ${tier}] ${headline}: ${text}`,
    verify && ` (verify: ${verify})`,
    ` · cites ${cites} · in ${file}`,
    standing && ' · from the last version',
  ]
    .filter(Boolean)
    .join('')
}

function restOfChange(changed: readonly string[], shown: readonly string[]): string {
  const rest = changed.filter((path) => !shown.includes(path))
  const more = rest.length > MOST_PATHS ? [`…and ${rest.length - MOST_PATHS} more`] : []
  const paths = [...rest.slice(0, MOST_PATHS), ...more].join('\n')
  return section('The rest of this change (files whose diffs are not shown)', paths)
}

/** Separates what the user asked for from claims about the change, which the code must prove. */
function intentLines({ commits, prBody, chat }: Pick<ChangeContext, 'commits' | 'prBody' | 'chat'>): string[] {
  const turns = chat.split(/\n(?=(?:Person|Agent): )/).reverse()
  const saidBy = (name: string, most: number) => {
    const said = turns.flatMap((turn) => (turn.startsWith(name) ? turn.slice(name.length).trim() : []))
    return safeStart(said.join('\n'), most)
  }
  const agent = saidBy('Agent: ', MOST_CHARS.agent)
  const claims = [
    prBody && `PR: ${safeStart(prBody, MOST_CHARS.description)}`,
    commits && `Commits:\n${safeStart(commits, MOST_CHARS.commits)}`,
    agent && `The coding agent, latest first:\n${agent}`,
  ]
  return [
    section('What the person asked for', saidBy('Person: ', MOST_CHARS.request)),
    section('What the change says it does (claims, not evidence)', claims.filter(Boolean).join('\n\n')),
  ]
}
