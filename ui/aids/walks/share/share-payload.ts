import type { AgentKind } from '../../../../common/records/agents.ts'
import type { AnalysisFile } from '../../../../common/records/analysis.ts'
import type { DiffHunk } from '../../../../common/records/diff.ts'
import type { SharePayload } from '../../../../common/records/shares.ts'
import type { WalkStep, Walkthrough } from '../../../../common/records/walkthrough.ts'
import { splitFirstSentence } from '../walking/walk-words.ts'

/** What a shared walkthrough is made of. */
interface Shared {
  walk: Walkthrough
  steps: readonly WalkStep[]
  /** The part's, when it is of one. */
  title?: string
  /** Who made the change. */
  agent?: AgentKind
  hunkAt(file: string, at: number): DiffHunk | undefined
  /** Of a file as it is now; an answer to a comment has none. */
  statusOf(file: string): AnalysisFile['status'] | undefined
}

/** A walkthrough with the code that it shows, as others may see it. */
export function sharePayload({ walk, steps, title, agent, hunkAt, statusOf }: Shared): SharePayload {
  const { first, rest } = splitFirstSentence(walk.intro)
  return {
    title: first || title || 'A walkthrough of a code change',
    intro: rest,
    outro: walk.outro ?? '',
    at: walk.at,
    agent,
    steps: steps.map(({ file, text, hunks }) => ({
      file,
      status: statusOf(file),
      text,
      hunks: hunks
        .flatMap((at) => hunkAt(file, at) ?? [])
        .map(({ oldStart, newStart, lines }) => ({ oldStart, newStart, lines: lines.map(({ t, text }) => [t, text]) })),
    })),
  }
}
