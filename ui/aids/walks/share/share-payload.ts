import type { AgentKind } from '../../../../common/records/agents.ts'
import type { AnalysisFile } from '../../../../common/records/analysis.ts'
import type { DiffHunk } from '../../../../common/records/diff.ts'
import type { SharePayload } from '../../../../common/records/shares.ts'
import type { WalkStep, Walkthrough } from '../../../../common/records/walkthrough.ts'
import { splitFirstSentence } from '../walking/walk-words.ts'

interface Shared {
  walk: Walkthrough
  steps: readonly WalkStep[]
  /** Title of the part, if it is one. */
  title?: string
  /** The agent that made the change. */
  agent?: AgentKind
  hunkAt(file: string, at: number): DiffHunk | undefined
  /** Returns undefined in the walkthrough of an answer. */
  statusOf(file: string): AnalysisFile['status'] | undefined
}

/** Returns the content of a shared walkthrough, with only the code that it shows. */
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
